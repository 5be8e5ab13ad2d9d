// Where this deployment's services are, and who runs it. `npm start` serves its own version of this file, with the same legal details.
window.QUILLORA_SUPABASE = {
  url: 'https://backend.quillora.example',
  publishableKey: 'sb_publishable_replace_with_the_key_of_your_project',
  // Where learners' own AI clients reach their articles, if you run that service: see README.md.
  // remoteMcpUrl: 'https://tools.quillora.example/mcp',

  legal: {
    operatorName: 'QARN',
    contactEmail: 'contact@quillora.example',
    supabaseRegion: 'ap-south-1（印度孟买，2026-10-15 核实）',
    r2Region: 'WNAM（北美西部区域，2026-10-15 核实；不代表固定国家或机房）',
    termsVersion: '2026-10-15-r3',
    policyVersion: '2026-10-15-r3',
  },
}

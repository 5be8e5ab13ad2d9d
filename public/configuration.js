// Where this deployment's services are, and who runs it. `npm start` serves its own version of this file, with the same legal details.
window.QUILLORA_SUPABASE = {
  url: 'https://backend.quillora.example',
  publishableKey: 'sb_publishable_replace_with_the_key_of_your_project',
  // Where learners' own AI clients reach their articles, word books and notes, if you run that service: see supabase/README.md.
  // remoteMcpUrl: 'https://tools.quillora.example/mcp',

  legal: {
    operatorName: 'QARN',
    contactEmail: 'contact@quillora.example',
    supabaseRegion: 'ap-south-1（印度孟买，2026-10-15 核实）',
    termsVersion: '2027-01-02-r5',
    policyVersion: '2027-01-02-r9',
  },
}

const SUPPORTED = [
  'selector(:has(a))',
  'height: 1dvh',
  'width: 1cqi',
  'grid-template-rows: subgrid',
  'color: color-mix(in oklab, red, red)',
  'translate: 1px',
]

/** Resolves when the page has its styles: in browsers that don't understand them they are put in other words first. */
export const styled: Promise<unknown> = SUPPORTED.every(condition => CSS.supports(condition))
  ? Promise.resolve()
  : import('./older-styles.ts')
      .then(({ adaptStyles }) => adaptStyles())
      .catch(error => console.warn('The styles could not be adapted', error))

/** A script's entry together with all it imports; see `scripts/portal-scripts.ts`. */
declare module '*?script' {
  const bundle: string
  export default bundle
}

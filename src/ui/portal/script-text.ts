/** A text to run in the portal, and for the type checker what it answers there. */
export type ScriptText<Result = unknown> = string & { readonly answers?: Result }

/**
 * The call of a bundled script with its inputs, which travel as JSON:
 *
 *     import type run from './scripts/example/main.ts'
 *     import bundle from './scripts/example/main.ts?script'
 *     view.run(buildScript<typeof run>(bundle, inputs))
 */
export function buildScript<Entry extends (inputs: never) => unknown>(
  bundle: string,
  inputs: Parameters<Entry>[0],
): ScriptText<Awaited<ReturnType<Entry>>> {
  return `;${bundle}(${JSON.stringify(inputs)})`
}

import { build, type Plugin, type Rolldown } from 'vite'
import { OLDEST_BROWSER_VERSION } from '../src/shell/find-browser.ts'

const QUERY = '?script'

/** Lets a page import `./main.ts?script`: that module and all it imports, as one text. */
export function portalScripts(): Plugin {
  return {
    name: 'portal-scripts',
    enforce: 'pre',
    async load(id) {
      if (!id.endsWith(QUERY)) return undefined
      return `export default ${JSON.stringify(await bundleScript(id.slice(0, -QUERY.length)))}`
    },
  }
}

/** An expression whose value is the module's default export. It leaves no global behind. */
export async function bundleScript(entry: string): Promise<string> {
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      write: false,
      target: `chrome${OLDEST_BROWSER_VERSION}`,
      lib: { entry, formats: ['iife'], name: 'script' },
      rolldownOptions: { output: { exports: 'named' } },
    },
  })) as Rolldown.RolldownOutput[]
  return `(function () {\n${output[0].code}\nreturn script.default\n})()`
}

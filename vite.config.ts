import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { portalScripts } from './scripts/portal-scripts.ts'
import { OLDEST_BROWSER_VERSION } from './src/shell/find-browser.ts'

export default defineConfig({
  root: join(import.meta.dirname, 'src/ui'),
  plugins: [vue(), portalScripts()],
  build: {
    outDir: '../../dist',
    emptyOutDir: true,
    target: `chrome${OLDEST_BROWSER_VERSION}`,
    // The pages come from this machine's disk: fewer, larger files start faster.
    chunkSizeWarningLimit: 5000,
    rolldownOptions: {
      // A page that another one imports outright is still kept out of the start.
      checks: { ineffectiveDynamicImport: false },
      output: {
        codeSplitting: {
          groups: [
            // With its dependencies it would take in the whole library of controls.
            { name: 'start', tags: ['$initial'], includeDependenciesRecursively: false },
            // All the rest is read once, before the frame shows: no page waits for files of its own.
            // Only the voucher merge's script, which is large and seldom used, stays apart.
            { name: 'pages', test: (id) => !id.includes('voucher-merge/main.ts') },
          ],
        },
      },
    },
  },
})

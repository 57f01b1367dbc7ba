import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export default defineConfig({
  root: join(import.meta.dirname, 'src/ui'),
  plugins: [vue()],
  build: {
    outDir: '../../dist',
    emptyOutDir: true,
    target: 'esnext',
    // The pages come from this machine's disk: fewer, larger files start faster.
    chunkSizeWarningLimit: 5000,
  },
})

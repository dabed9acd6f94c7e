import vue from '@vitejs/plugin-vue'
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig } from 'vite'

export default defineConfig({
  plugins: [
    vue(),
    {
      // The design style sheets, flags and the approval card keep their own addresses under /static.
      name: 'static-folder',
      apply: 'build',
      writeBundle({ dir = 'dist' }) {
        cpSync('static', join(dir, 'static'), { recursive: true })
        cpSync('node_modules/flag-icons/flags/4x3', join(dir, 'static/flags'), { recursive: true })
      },
    },
  ],
  publicDir: false,
  define: { 'import.meta.env.VITE_BUILT_AT': JSON.stringify(new Date().toISOString()) },
  server: { port: 5173, strictPort: true },
  preview: { port: 5173, strictPort: true },
  build: { target: 'chrome130', chunkSizeWarningLimit: 1000 },
})

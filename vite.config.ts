import vue from '@vitejs/plugin-vue'
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import { defineConfig } from 'vite'

/** What several pages use comes in a few files: a page that fetched it in a hundred small ones would wait for each. */
const SHARED = [
  { name: 'base', test: /[\\/](libs|studio[\\/]core|vue|@vue|vue-router|@lucide|dayjs)[\\/]/, minShareCount: 2 },
  { name: 'editor', test: /[\\/]studio[\\/]editor[\\/]/, minShareCount: 2 },
  {
    name: 'components',
    test: /[\\/]studio[\\/]components[\\/](?!code-editor)/,
    minShareCount: 3,
    maxModuleSize: 10_000,
  },
]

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
  build: {
    target: 'chrome130',
    chunkSizeWarningLimit: 1000,
    rolldownOptions: { output: { codeSplitting: { groups: SHARED } } },
  },
})

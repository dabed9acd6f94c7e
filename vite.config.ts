import vue from '@vitejs/plugin-vue'
import { cpSync } from 'node:fs'
import { join } from 'node:path'
import type { CodeSplittingGroup } from 'rolldown'
import { build, defineConfig, type Rolldown } from 'vite'

const TARGET = 'chrome130'

/** What several pages use comes in a few files: a page that fetched it in a hundred small ones would wait for each. */
const SHARED: CodeSplittingGroup[] = [
  // Small, to be run while the others are still being read.
  { name: 'first', test: /[\\/]studio[\\/]first\.ts$/, priority: 6 },
  // The browser reads several files at once.
  { name: 'vue', test: /[\\/]node_modules[\\/](@vue|vue|vue-router)[\\/]/, priority: 5 },
  { name: 'base', tags: ['$initial'], priority: 4 },
  // Apart from the tables and charts, which the editor doesn't need.
  {
    name: 'common',
    test: /[\\/]studio[\\/](core|components[\\/](inputs|format|page[\\/]Json|form[\\/](refusal|leave)|reading[\\/](Load|late)|[\w-]+\.))/,
    priority: 3,
    minShareCount: 2,
  },
  { name: 'icons', test: /[\\/]@lucide[\\/]/, priority: 2, minShareCount: 2 },
  { name: 'editor', priority: 1, test: /[\\/]studio[\\/]editor[\\/]/, minShareCount: 2 },
  {
    name: 'components',
    priority: 2,
    test: /[\\/]studio[\\/]components[\\/](?!code-editor)/,
    minShareCount: 3,
    maxModuleSize: 10_000,
  },
]

export default defineConfig({
  plugins: [
    vue(),
    {
      // The design style sheets and flags keep their own addresses under /static.
      name: 'static-folder',
      apply: 'build',
      writeBundle({ dir = 'dist' }) {
        cpSync('static', join(dir, 'static'), { recursive: true })
        cpSync('node_modules/flag-icons/flags/4x3', join(dir, 'static/flags'), { recursive: true })
      },
    },
    {
      // Built apart: it shares no code with the pages that it lies over, and is there at once.
      name: 'approval-card',
      apply: 'build',
      async writeBundle({ dir = 'dist' }) {
        await build({
          configFile: false,
          logLevel: 'warn',
          plugins: [vue()],
          publicDir: false,
          build: {
            target: TARGET,
            outDir: dir,
            emptyOutDir: false,
            // Its page allows no other sources than files of the studio.
            assetsInlineLimit: 0,
            modulePreload: false,
            rolldownOptions: { input: 'studio/assistant/card/index.html' },
          },
        })
      },
    },
    {
      // Pages never come from far: they are there before they could be compressed.
      name: 'no-compression',
      configurePreviewServer({ middlewares }) {
        middlewares.use((request, _response, next) => {
          delete request.headers['accept-encoding']
          next()
        })
      },
    },
    {
      // What the first page needs for sure is fetched along with the first scripts: its letters, and the editor's code.
      name: 'early-files',
      apply: 'build',
      transformIndexHtml: {
        order: 'post',
        handler(_html, { bundle = {} }) {
          const files = Object.values(bundle)
          const [letters, figures] = ['ibm-plex-sans-latin-wght-normal', 'ibm-plex-mono-latin-400-normal'].map(
            (name) => ({
              rel: 'preload',
              as: 'font',
              type: 'font/woff2',
              crossOrigin: '',
              href: `/${files.find(({ fileName }) => fileName.includes(name) && fileName.endsWith('woff2'))!.fileName}`,
            }),
          )
          const editor = files.find(({ name }) => name === 'BlueprintView') as Rolldown.OutputChunk
          if (editor.imports.some((name) => name.includes('components')))
            throw new Error(
              'The editor would load all tables and charts. What it shares with them belongs to "common".',
            )
          const scripts = [editor.fileName, ...editor.imports].map((name) => ({
            rel: 'modulepreload',
            href: `/${name}`,
          }))
          const first = files.find(({ name }) => name === 'first')!
          const children = `if (location.pathname.includes('/blueprints/view/'))
      for (const link of ${JSON.stringify([...scripts, figures])})
        document.head.append(Object.assign(document.createElement('link'), link))`
          return [
            { tag: 'link', attrs: letters, injectTo: 'head-prepend' },
            // Ahead of the style sheets, or it would wait for them.
            { tag: 'script', children, injectTo: 'head-prepend' },
            {
              tag: 'script',
              attrs: { type: 'module', async: true, crossorigin: '', src: `/${first.fileName}` },
              injectTo: 'head-prepend',
            },
          ]
        },
      },
    },
  ],
  publicDir: false,
  define: { 'import.meta.env.VITE_BUILT_AT': JSON.stringify(new Date().toISOString()) },
  server: { port: 5173, strictPort: true },
  preview: { port: 5173, strictPort: true },
  build: {
    target: TARGET,
    chunkSizeWarningLimit: 1000,
    rolldownOptions: {
      input: { index: 'index.html', first: 'studio/first.ts' },
      output: { codeSplitting: { groups: SHARED } },
    },
  },
})

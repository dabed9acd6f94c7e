import { expect, test } from 'vitest'
import { clusterBranding, clusterNameForHost, clusterNavigationLabel, normalizeClusterName } from './cluster-branding'

test('a name can not disguise the host beside it', () => {
  expect(normalizeClusterName('\u202E\u00A0 Plant\t\n\u2066North\u2069 \uFEFF')).toBe('Plant North')
  expect(normalizeClusterName('מפעל')).toBe('מפעל')
  expect(clusterBranding({ cluster_name: 7 })).toEqual({ name: '' })
  expect(clusterBranding(null)).toEqual({ name: '' })
})

test('a configured name never stands without its host', () => {
  const clusters = [
    { host: 'Lab.example', name: ' Lab ' },
    { host: 'b', name: '\u200E' },
    { host: 'c', name: 'c' },
  ]
  expect(clusterNameForHost('lab.EXAMPLE', clusters)).toBe('Lab')
  expect(['lab.example', 'b', 'c', 'D'].map((host) => clusterNavigationLabel(host, clusters))).toEqual([
    'Lab · lab.example',
    'b',
    'c',
    'D',
  ])
})

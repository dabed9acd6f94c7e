import { setTimeout as wait } from 'node:timers/promises'

// How a stand-in talks with a server of tools.

export interface ToolAnswer {
  tools: { name: string }[]
  content: { text: string }[]
  isError?: boolean
}

export async function askServer(
  url: string,
  headers: Record<string, string>,
  method: string,
  params: object = {},
): Promise<ToolAnswer> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
  })
  const { result } = (await response.json()) as { result: ToolAnswer }
  const { text = '' } = result.content?.[0] ?? {}
  // A model takes longer for its first call than the studio for the report of the start.
  if (result.isError && text.includes('is still starting')) {
    await wait(50)
    return askServer(url, headers, method, params)
  }
  return result
}

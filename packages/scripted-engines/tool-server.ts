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
  return ((await response.json()) as { result: ToolAnswer }).result
}

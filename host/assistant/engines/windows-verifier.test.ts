// The makers of certificates need it.
import 'reflect-metadata'
import * as x509 from '@peculiar/x509'
import * as fc from 'fast-check'
import { X509Certificate } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { describe, expect, it } from 'vitest'
import { claudeEngine } from './claude/engine'
import { codexEngine } from './codex/engine'
import type { EngineInstall } from './contract'
import { sha256 } from '../../lib/sha256'
import { isSignedBy, signatureCommand } from './windows-signature'
import { createWindowsVerifier } from './windows-verifier'

const CERTIFICATES = join(import.meta.dirname, '../../../packages/scripted-engines/certificates')
const [claude, codex] = [claudeEngine.install.authenticode, codexEngine.install.authenticode]

/** That of a real program for Windows, from its maker's own up to the root. */
function realChain(program: string, { subject }: EngineInstall['authenticode']): X509Certificate[] {
  const text = readFileSync(join(CERTIFICATES, `${program}.pem`), 'utf8')
  const all = text.match(/-----BEGIN.*?END CERTIFICATE-----/gs)!.map((one) => new X509Certificate(one))
  const chain = [all.find((one) => one.subject.endsWith(subject.at(-1)!.replace(',', '\\,')))!]
  for (;;) {
    const issuer = all.find((one) => one !== chain.at(-1) && chain.at(-1)!.checkIssued(one))
    if (!issuer) return chain
    chain.push(issuer)
  }
}
const claudeChain = realChain('claude-2.1.358', claude)
const codexChain = realChain('codex-0.177.4', codex)

const answerWith = (chain: { raw: Buffer }[], more = {}): string =>
  `\uFEFF${JSON.stringify({ status: 'Valid', type: 'Authenticode', chain: chain.map(({ raw }) => raw.toString('base64')), ...more })}\r\n`

describe('a signature', () => {
  it("is taken from the real programs, each with its own maker's name", () => {
    expect([claudeChain.length, codexChain.length]).toEqual([3, 4])
    expect(isSignedBy(claude, answerWith(claudeChain))).toBe(true)
    expect(isSignedBy(codex, answerWith(codexChain))).toBe(true)
    expect(isSignedBy(codex, answerWith(claudeChain))).toBe(false)
  })

  it.each([
    ['of a catalogue', { type: 'Catalog' }],
    ['that Windows finds broken', { status: 'HashMismatch' }],
    ['without certificates', { chain: [] }],
    ['with its own certificate alone', { chain: [claudeChain[0]!.raw.toString('base64')] }],
    [
      'with something behind a certificate',
      { chain: claudeChain.map(({ raw }) => Buffer.concat([raw, Buffer.of(0)]).toString('base64')) },
    ],
  ])('is refused %s', (_, changes) => expect(isSignedBy(claude, answerWith(claudeChain, changes))).toBe(false))

  const algorithm = { name: 'ECDSA', namedCurve: 'P-256', hash: 'SHA-256' }
  const USAGES = ['1.3.6.1.5.5.7.3.3']
  interface Made {
    raw: Buffer
    keys: CryptoKeyPair
    name: x509.JsonName
  }
  async function make(name: x509.JsonName, issuer: Made | null, { isCa = false, usages = USAGES } = {}): Promise<Made> {
    const keys = await crypto.subtle.generateKey(algorithm, true, ['sign', 'verify'])
    const certificate = await x509.X509CertificateGenerator.create({
      subject: name,
      issuer: issuer?.name ?? name,
      publicKey: keys.publicKey,
      signingKey: (issuer?.keys ?? keys).privateKey,
      signingAlgorithm: algorithm,
      extensions: [new x509.BasicConstraintsExtension(isCa), new x509.ExtendedKeyUsageExtension(usages)],
    })
    return { raw: Buffer.from(certificate.rawData), keys, name }
  }
  const named = (subject: readonly string[]): x509.JsonName =>
    subject.map((attribute) => {
      const [name, value] = attribute.split('=') as [string, string]
      return { [name]: [value] }
    })

  it('is refused to whoever only bears the name', async () => {
    const root = await make([{ CN: ['Root'] }], null, { isCa: true })
    const anchors = [sha256(new X509Certificate(root.raw).publicKey.export({ type: 'spki', format: 'der' }))]
    const signer = { subject: codex.subject, anchors }
    const name = named(codex.subject)
    const issuer = await make([{ CN: ['Issuer'] }], root, { isCa: true })
    const own = await make(name, issuer)
    const no = async (chain: Made[], by: EngineInstall['authenticode'] = signer) =>
      expect(isSignedBy(by, answerWith(chain))).toBe(false)

    expect(isSignedBy(signer, answerWith([own, issuer, root]))).toBe(true)
    // Under another root, without the usage that names the organisation, and under somebody else's certificate.
    await no([own, issuer, root], { ...signer, anchors: codex.anchors })
    await no([own, issuer, root], { ...signer, eku: codex.eku })
    await no([own, root])
    const customer = await make([{ CN: ['Customer'] }], root)
    await no([await make(name, customer), customer, root])
    await no([await make(name, issuer, { usages: ['1.3.6.1.5.5.7.3.8'] }), issuer, root])
    await no([await make(name.toReversed(), issuer), issuer, root])
    const self = await make(name, null, { isCa: true })
    await no([self, self])
    await no([self, ...(codexChain.slice(1) as never[])], codex)
  })

  it('is judged without a fault, whatever the certificates hold', () => {
    const [{ raw }] = claudeChain as [X509Certificate]
    const damaged = fc.tuple(fc.nat(raw.length - 1), fc.nat(255)).map(([at, byte]) => {
      const bytes = Buffer.from(raw)
      bytes[at] = byte
      return bytes.toString('base64')
    })
    const entry = fc.oneof(damaged, fc.jsonValue())
    fc.assert(
      fc.property(fc.array(entry), (chain) => {
        isSignedBy(claude, answerWith([], { chain }))
        isSignedBy(
          claude,
          answerWith([], { chain: [...claudeChain.map(({ raw }) => raw.toString('base64')), ...chain] }),
        )
      }),
    )
  })
})

it('asks the PowerShell of Windows itself, which learns the name of the file from one variable', () => {
  const { file, args, env } = signatureCommand('C:\\Windows', "C:\\a' b.exe")
  expect(file).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
  expect(Object.keys(env)).toEqual(['SystemRoot', 'windir', 'PATH', 'PSModulePath', 'KELM_VERIFY_FILE'])
  expect(Buffer.from(args.at(-1)!, 'base64').toString('utf16le')).not.toContain('a b.exe')
})

describe('a program on Windows', () => {
  const FILE = 'C:\\codex\\bin\\codex.exe'
  const SEARCH = 'C:\\codex\\codex-path\\rg.exe'
  const [known] = Object.values(codexEngine.install.helperHashes!)[0]!

  /** What lies there: each file with who has signed it, or with the digest of what it holds. */
  function verifierOn(
    files: Record<string, string>,
    windowsDir: string | null = 'C:\\Windows',
    install = codexEngine.install,
  ) {
    const asked: string[] = []
    const verifier = createWindowsVerifier({
      install,
      windowsDir,
      async exec(_, _args, { env }) {
        const file = env.KELM_VERIFY_FILE!
        asked.push(file)
        return { code: 0, stdout: answerWith(files[file] === 'OpenAI' ? codexChain : []), stderr: '' }
      },
      list(folder) {
        const names = Object.keys(files).filter((file) => win32.dirname(file) === folder)
        if (names.length === 0) throw Object.assign(new Error('none'), { code: 'ENOENT' })
        return names.map((file) => win32.basename(file))
      },
      digest: async (file) => files[file]!,
    })
    return { ...verifier, asked }
  }

  it.each([
    ['is trusted alone', {}, true],
    ['is trusted with a search tool that is known', { [SEARCH]: known! }, true],
    ['is refused with another search tool', { [SEARCH]: 'other' }, false],
    ['is refused with the known one in another place', { 'C:\\codex\\bin\\rg.exe': known! }, false],
    ['is refused with an unsigned program beside it', { 'C:\\codex\\codex-resources\\run.EXE': 'x' }, false],
    ['is refused with a library beside it', { 'C:\\codex\\bin\\version.DLL': 'OpenAI' }, false],
    ['is refused with a folder that Windows reads first', { 'C:\\codex\\bin\\codex.exe.local': '' }, false],
  ])('%s', async (_, more, isTrusted) => {
    expect(await verifierOn({ [FILE]: 'OpenAI', ...more }).verify(FILE)).toBe(isTrusted)
  })

  it('needs a signature, whatever is known of its content', async () => {
    const install = { ...codexEngine.install, helperHashes: { 'codex.exe': [known!] } }
    expect(await verifierOn({ [FILE]: known! }, 'C:\\Windows', install).verify(FILE)).toBe(false)
  })

  it('is not looked at without the Windows folder, and not trusted when it is gone', async () => {
    const lost = verifierOn({ [FILE]: 'OpenAI' }, null)
    expect([await lost.verify(FILE), await lost.precheck(FILE), lost.asked]).toEqual([false, false, []])
    const gone = verifierOn({ [SEARCH]: known! })
    expect([await gone.verify(FILE), await gone.precheck(FILE), await gone.identify(FILE)]).toEqual([
      false,
      false,
      null,
    ])
  })

  it('is another one once any program around it changes', async () => {
    const identify = (more = {}) => verifierOn({ [FILE]: 'OpenAI', [SEARCH]: known!, ...more }).identify(FILE)
    const first = await identify()
    expect(first).toMatch(/^[0-9a-f]{64}$/)
    expect(await identify({ 'C:\\codex\\bin\\read.me': 'x' })).toBe(first)
    expect(
      new Set([first, await identify({ [SEARCH]: 'x' }), await identify({ 'C:\\codex\\bin\\b.exe': 'x' })]).size,
    ).toBe(3)
  })
})

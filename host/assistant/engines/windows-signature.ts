import { X509Certificate } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { sha256 } from '../../lib/sha256'
import type { EngineInstall } from './contract'
import { fieldsIn } from './records'

// Who has signed a program, asked of Windows and judged here. Windows takes any root that lies in its stores, and anybody
// can add one to their own, so the chain has to end at a key that the studio knows.

type Signer = EngineInstall['authenticode']

const CODE_SIGNING = '1.3.6.1.5.5.7.3.3'
const FILE_VARIABLE = 'KELM_VERIFY_FILE'

/**
 * Names every command by the module that it belongs to, and that module by its file, so that none of the operator's own
 * can answer in its place. The chain is built from what the file carries, whatever Windows thinks of it.
 */
const SCRIPT = `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Microsoft.PowerShell.Core\\Import-Module "$PSHOME\\Modules\\Microsoft.PowerShell.Security\\Microsoft.PowerShell.Security.psd1"
$signature = Microsoft.PowerShell.Security\\Get-AuthenticodeSignature -LiteralPath $env:${FILE_VARIABLE}
$chain = @()
if ($signature.SignerCertificate) {
  $builder = [Security.Cryptography.X509Certificates.X509Chain]::new()
  $builder.ChainPolicy.RevocationMode = 'NoCheck'
  $carried = [Security.Cryptography.X509Certificates.X509Certificate2Collection]::new()
  try { $carried.Import($env:${FILE_VARIABLE}) } catch {}
  $builder.ChainPolicy.ExtraStore.AddRange($carried)
  [void]$builder.Build($signature.SignerCertificate)
  foreach ($element in $builder.ChainElements) {
    $chain += '"' + [Convert]::ToBase64String($element.Certificate.RawData) + '"'
  }
}
[Console]::Out.Write('{"status":"' + $signature.Status + '","type":"' + $signature.SignatureType + '","chain":[' + ($chain -join ',') + ']}')`

/** The system's own PowerShell. The file's name isn't part of the script, where it could end a text. */
export function signatureCommand(windowsDir: string, file: string) {
  const system = `${windowsDir}\\System32`
  const shell = `${system}\\WindowsPowerShell\\v1.0`
  return {
    file: `${shell}\\powershell.exe`,
    args: [
      '-NoLogo',
      '-NoProfile',
      '-NonInteractive',
      '-InputFormat',
      'None',
      '-EncodedCommand',
      Buffer.from(SCRIPT, 'utf16le').toString('base64'),
    ],
    env: {
      SystemRoot: windowsDir,
      windir: windowsDir,
      PATH: system,
      PSModulePath: `${shell}\\Modules`,
      [FILE_VARIABLE]: file,
    },
  }
}

/** Fails when the text is anything but one certificate. */
function certificateIn(text: unknown): X509Certificate {
  const bytes = Buffer.from(text as string, 'base64')
  const certificate = new X509Certificate(bytes)
  if (!certificate.raw.equals(bytes)) throw new Error('More than a certificate.')
  return certificate
}

/** Each attribute as "O=Anthropic, PBC", in the certificate's order. */
const subjectOf = (certificate: X509Certificate): string[] =>
  Object.entries(certificate.toLegacyObject().subject).flatMap(([name, value]) =>
    [value ?? []].flat().map((one) => `${name}=${one}`),
  )

const keyOf = ({ publicKey }: X509Certificate): string => sha256(publicKey.export({ type: 'spki', format: 'der' }))

/** Whether the command's answer names the signer, under one of its roots. */
export function isSignedBy(signer: Signer, said: string): boolean {
  const { status, type, chain } = fieldsIn(said.replace(/^\uFEFF/, ''))
  // Of a signature in a catalogue, Windows knows only that it has seen the file.
  if (status !== 'Valid' || type !== 'Authenticode' || !Array.isArray(chain)) return false
  try {
    const [own, ...issuers] = chain.map(certificateIn)
    return own !== undefined && isOwn(signer, own) && leadsToRoot(signer, own, issuers)
  } catch {
    return false
  }
}

function isOwn({ subject, eku }: Signer, certificate: X509Certificate): boolean {
  // Node's name for the extended usages.
  const usages = certificate.keyUsage ?? []
  const needed = [CODE_SIGNING, ...(eku === undefined ? [] : [eku])]
  return isDeepStrictEqual(subjectOf(certificate), subject) && needed.every((usage) => usages.includes(usage))
}

function leadsToRoot({ anchors }: Signer, own: X509Certificate, issuers: readonly X509Certificate[]): boolean {
  let below = own
  for (const issuer of issuers) {
    if (!issuer.ca || !below.verify(issuer.publicKey)) return false
    if (anchors.includes(keyOf(issuer))) return true
    below = issuer
  }
  return false
}

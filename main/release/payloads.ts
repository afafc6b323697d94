/*
 * Checks a bundle's directory against the files its manifest lists. One export compares the names
 * found on disk with the list. The other opens the listed files in order, checks size and SHA-256,
 * and hands the content of the texts to the evidence rules. The results are kept by kind until the
 * loop ends, because the license inventory and the SBOM can be compared only after both have been
 * read.
 */
import { isUtf8 } from 'node:buffer'
import { readdir } from 'node:fs/promises'
import { isProgram, maximumBytes } from './bundle-files.ts'
import { validateEvidenceReceipt, validateSourceRevisionReceipt } from './evidence/receipts.ts'
import { safeEvidenceText } from './evidence/safe-text.ts'
import { validateSbomInventoryConsistency } from './evidence/supply-chain.ts'
import { must, sha256Of } from './field-rules.ts'
import type { Fields } from './field-rules.ts'
import type { LinuxReleaseManifest, ManifestFile } from './manifest.ts'
import { hashOpenedRegularFile, openRegularFile } from './regular-file.ts'
import type { BundleFile } from './types.ts'

export async function requireExactDirectoryInventory(
  directory: string,
  files: readonly BundleFile[],
): Promise<void> {
  const entries = await readdir(directory, { withFileTypes: true })
  const other = entries.find((entry) => !entry.isFile())
  must(other === undefined, `Linux release bundle contains a non-file: ${other?.name}`)
  const names = new Set(entries.map(({ name }) => name))
  // Equal counts together with the presence of the listed names leave no room for an extra file,
  // provided that the list names no file twice.
  const exact = names.size === files.length && files.every(({ file }) => names.has(file))
  must(exact, 'Linux release bundle contains missing or extra files')
}

export async function validatePayloads(directory: string, manifest: LinuxReleaseManifest): Promise<void> {
  const receipts = new Map<string, Fields | undefined>()
  for (const entry of manifest.files) {
    const bytes = await readPayload(directory, entry)
    // Programs give undefined and leave no receipt. A second entry of the same kind would replace
    // the first.
    if (bytes !== undefined) receipts.set(entry.kind, validateEvidence(entry, bytes, manifest))
  }
  const inventory = receipts.get('dependency-license-inventory')
  const sbom = receipts.get('sbom')
  must(inventory !== undefined && sbom !== undefined, 'release supply-chain evidence is incomplete')
  validateSbomInventoryConsistency(inventory, sbom)
}

/** The content of a text. Programs may be larger than memory: their bytes only pass by. */
async function readPayload(directory: string, entry: ManifestFile): Promise<Buffer | undefined> {
  const { kind, file, bytes, sha256 } = entry
  const mismatch = `Linux release payload hash mismatch: ${file}`
  const opened = await openRegularFile(directory, file, maximumBytes(kind))
  try {
    must(opened.size === bytes, mismatch)
    if (isProgram(kind)) {
      must((await hashOpenedRegularFile(opened, file)) === sha256, mismatch)
      return undefined
    }
    const content = await opened.handle.readFile()
    // The length is compared again, since the file can grow or shrink between the stat and the
    // read.
    must(content.length === bytes && sha256Of(content) === sha256, mismatch)
    return content
  } finally {
    await opened.handle.close()
  }
}

function validateEvidence(
  { kind, file }: ManifestFile,
  bytes: Buffer,
  manifest: LinuxReleaseManifest,
): Fields | undefined {
  // A zero byte is valid UTF-8, so it needs a test of its own.
  must(isUtf8(bytes) && !bytes.includes(0), `${file} is not valid UTF-8 release evidence`)
  const text = safeEvidenceText(bytes.toString(), file)
  if (kind === 'source-revision') validateSourceRevisionReceipt(text, manifest.source.revision)
  if (kind === 'changelog') {
    // Matches in any letter case and anywhere in the text.
    const template = /NOT AUTHORIZED FOR PUBLICATION|RELEASE CANDIDATE TEMPLATE/i.test(text)
    must(!template, 'release changelog is still an unauthorized template')
  }
  return validateEvidenceReceipt(file, text, manifest)
}

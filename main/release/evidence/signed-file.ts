/*
 * Finds the manifest entry with exactly this file name and throws if there is none, so callers get
 * an entry without testing for undefined.
 */
import { must } from '../field-rules.ts'
import type { LinuxReleaseManifest, ManifestFile } from '../manifest.ts'

export function signedFile({ files }: LinuxReleaseManifest, file: string): ManifestFile {
  const entry = files.find((candidate) => candidate.file === file)
  must(entry !== undefined, `signed release omits required evidence: ${file}`)
  return entry
}

/*
 * Checks the two documents that describe what the package is built from: the licence inventory and
 * the CycloneDX SBOM. Each has a validator that tests it alone and against the release. A third
 * function then compares the two with each other, package by package, with the purl as the key.
 * That comparison reads inventory entries without checking their shape, so it relies on the
 * inventory having passed its own validator first.
 */
import parseSpdxExpression from 'spdx-expression-parse'
import {
  holds,
  must,
  requiredString,
  requireMembers,
  requireRecord,
  requireSafeFileName,
  requireSha256,
} from '../field-rules.ts'
import type { Fields } from '../field-rules.ts'
import type { LinuxReleaseManifest } from '../manifest.ts'

const PURL_PREFIX = 'pkg:npm/'

/**
 * Compared exactly, including case, so a file called license.txt is not recognized.
 */
const BUNDLED_LICENSE_FILES = [
  'LICENSE',
  'LICENSE.txt',
  'LICENSE.md',
  'LICENCE',
  'LICENCE.txt',
  'LICENCE.md',
  'COPYING',
]

const INCOMPLETE = 'dependency/license inventory is incomplete or has unresolved rights'

export function validateDependencyLicenseInventory(inventory: Fields, sourceRevision: string): void {
  const { packages } = inventory
  const complete = holds(inventory, {
    schema: 'orlend/dependency-license-inventory/v1',
    sourceRevision,
    unknownLicenseCount: 0,
  })
  // An empty list is refused as well, since it would otherwise pass the loop below without a
  // single check.
  must(complete && Array.isArray(packages) && packages.length > 0, INCOMPLETE)
  const purls = new Set<string>()
  for (const [index, value] of packages.entries()) {
    const purl = validateDependency(value, `dependency license ${index}`)
    // Each purl may occur once. The comparison with the SBOM counts on this.
    must(!purls.has(purl), INCOMPLETE)
    purls.add(purl)
  }
}

const DEPENDENCY = ['name', 'version', 'direct', 'development', 'license', 'licenseSource', 'purl'] as const

function validateDependency(value: unknown, label: string): string {
  // The source of the licence decides which members are allowed, so it is read before the exact
  // member check. An entry with 'bundled-license-file' must have licenseEvidence, and any other
  // entry must not.
  const bundled = requireRecord(value, label).licenseSource === 'bundled-license-file'
  const evidenceMember = bundled ? (['licenseEvidence'] as const) : []
  const dependency = requireMembers(value, label, [...DEPENDENCY, ...evidenceMember])
  const name = requiredString(dependency.name, 'dependency name', 214)
  const version = requiredString(dependency.version, 'dependency version', 128)
  const license = requiredString(dependency.license, 'dependency license expression', 256)
  const purl = requiredString(dependency.purl, 'dependency purl')
  must(
    typeof dependency.direct === 'boolean' &&
      typeof dependency.development === 'boolean' &&
      purl.startsWith(PURL_PREFIX) &&
      isRecognizedSpdxExpression(license),
    INCOMPLETE,
  )
  // The metadata case is finished here. Any source other than the two known ones falls through to
  // the next check and fails there, because bundled is false.
  if (dependency.licenseSource === 'package-metadata') return purl

  // A licence that was read from a bundled file is accepted only as MIT, and needs the file's name
  // and hash as evidence.
  must(bundled && license === 'MIT', INCOMPLETE)
  const evidence = requireMembers(
    dependency.licenseEvidence,
    `dependency license evidence ${name}@${version}`,
    ['file', 'sha256'],
  )
  const file = requireSafeFileName(evidence.file, 'dependency license evidence file')
  must(BUNDLED_LICENSE_FILES.includes(file), 'dependency license evidence file is not recognized')
  requireSha256(evidence.sha256, 'dependency license evidence hash')
  return purl
}

function isRecognizedSpdxExpression(text: string): boolean {
  if (/(?:Document|License)Ref-/.test(text)) return false
  // The parser reports a bad expression by throwing, and only that fact is used; its result is
  // dropped.
  try {
    parseSpdxExpression(text)
    return true
  } catch {
    return false
  }
}

export function validateSbom(sbom: Fields, manifest: LinuxReleaseManifest): void {
  const metadata = requireRecord(sbom.metadata, 'SBOM metadata')
  const root = requireRecord(metadata.component, 'SBOM root component')
  // Without a list of properties the revision cannot be found, so the document fails in the check
  // below.
  const properties = Array.isArray(root.properties) ? root.properties : []
  const revision = { name: 'orlend:source-revision', value: manifest.source.revision }
  // One matching property is enough. The search stops there, but an earlier entry that is no
  // record throws.
  const namesRevision = properties.some((property) =>
    holds(requireRecord(property, 'SBOM property'), revision),
  )
  must(
    holds(sbom, { bomFormat: 'CycloneDX', specVersion: '1.6', version: 1 }) &&
      root.version === manifest.release.version &&
      Array.isArray(sbom.components) &&
      sbom.components.length > 0 &&
      namesRevision,
    'CycloneDX SBOM does not match the release',
  )
}

const MISMATCH = 'SBOM does not match dependency/license inventory'

/** Each is valid by itself; both must list the same packages. */
export function validateSbomInventoryConsistency({ packages }: Fields, { components }: Fields): void {
  must(Array.isArray(packages) && Array.isArray(components), MISMATCH)
  const byPurl = new Map<unknown, Fields>()
  // Index the components by purl first, and refuse a second component with the same one, so that
  // each lookup below has a single answer.
  for (const [index, value] of components.entries()) {
    const members = ['type', 'name', 'version', 'purl', 'licenses', 'properties'] as const
    const component = requireMembers(value, `SBOM component ${index}`, members)
    const purl = requiredString(component.purl, 'SBOM component purl')
    must(component.type === 'library' && !byPurl.has(purl), MISMATCH)
    byPurl.set(purl, component)
  }
  // Equal counts, unique purls on both sides and a hit for every lookup together mean that the
  // lists match one to one. With three packages and four components, the lookups could all succeed
  // and the fourth component would go unseen.
  must(byPurl.size === packages.length, MISMATCH)

  for (const dependency of packages as Fields[]) {
    const { purl, name, version, license } = dependency
    const component = byPurl.get(purl)
    must(component !== undefined && holds(component, { name, version }), MISMATCH)
    const { licenses, properties } = component
    must(Array.isArray(licenses) && licenses.length === 1 && Array.isArray(properties), MISMATCH)
    // The licence must be given as an expression and nothing else; a component that states it by
    // id or name has other members and throws.
    const { expression } = requireMembers(licenses[0], 'SBOM component license', ['expression'])
    must(expression === license, MISMATCH)
    const found = readProperties(properties)
    const expected = expectedProperties(dependency)
    // The count refuses surplus properties and the next check refuses missing or different ones.
    // An entry from package metadata expects three, an entry with licence evidence five.
    must(Object.keys(expected).length === found.size, MISMATCH)
    must(
      Object.entries(expected).every(([property, text]) => found.get(property) === text),
      MISMATCH,
    )
  }
}

function readProperties(values: readonly unknown[]): ReadonlyMap<string, string> {
  const properties = new Map<string, string>()
  for (const value of values) {
    const property = requireMembers(value, 'SBOM component property', ['name', 'value'])
    const name = requiredString(property.name, 'SBOM property name', 128)
    // A Map would silently keep the last of two equal names, so the duplicate is refused before it
    // is stored.
    must(!properties.has(name), 'SBOM contains a duplicate component property')
    properties.set(name, requiredString(property.value, 'SBOM property value'))
  }
  return properties
}

/**
 * Translates one inventory entry into the properties that its SBOM component must carry. The
 * booleans become 'true' or 'false', since property values are read back as strings. Without
 * evidence the spread adds nothing, so the evidence names are absent, not undefined.
 */
export function expectedProperties({ direct, development, licenseSource, licenseEvidence }: Fields): Fields {
  const evidence = licenseEvidence as Fields | undefined
  return {
    'orlend:direct': String(direct),
    'orlend:development': String(development),
    'orlend:license-source': licenseSource,
    ...(evidence !== undefined && {
      'orlend:license-evidence-file': evidence.file,
      'orlend:license-evidence-sha256': evidence.sha256,
    }),
  }
}

/** What a Mac knows this application by. */
export const PRODUCT_NAME = 'Orlend Ruvoded'
export const BUNDLE_NAME = `${PRODUCT_NAME}.app`
export const BUNDLE_LABEL = 'brannoc.orlendcommand'
export const INSTALLED_APP = `/Applications/${BUNDLE_NAME}`

/** Who signs our releases. */
export interface Maker {
  readonly teamIdentifier: string
  /** The name on the certificate. */
  readonly signingAuthority: string
}

/** Both are set when a release is built. A build without them accepts no signature. */
export const RELEASE_MAKER: Maker = {
  teamIdentifier: process.env.ORLEND_SIGNING_TEAM ?? '',
  signingAuthority: process.env.ORLEND_SIGNING_AUTHORITY ?? '',
}

/** The same for codesign: a certificate of the maker, which Apple has given for programs outside its store. */
export const designatedRequirement = ({ teamIdentifier }: Maker): string =>
  [
    '=anchor apple generic',
    `identifier "${BUNDLE_LABEL}"`,
    'certificate 1[field.1.2.840.113635.100.6.2.6] exists',
    'certificate leaf[field.1.2.840.113635.100.6.1.13] exists',
    `certificate leaf[subject.OU] = "${teamIdentifier}"`,
  ].join(' and ')

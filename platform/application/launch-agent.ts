/**
 * Builds the text of a launchd property list from a label, a command and a log folder, and leaves
 * writing it to the caller. Values come in unescaped, since one helper escapes each of them and
 * wraps it in its string element.
 */
interface LaunchAgent {
  readonly label: string
  readonly command: readonly string[]
  /** The folder for what it prints. */
  readonly logs: string
}

/** Has macOS start a program with the operator's session, and again whenever it fails. */
export function launchAgent({ label, command, logs }: LaunchAgent): string {
  // Each part of the command is an element of its own, so a path with spaces stays whole.
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  ${text(label)}
  <key>ProgramArguments</key>
  <array>
    ${command.map(text).join('\n    ')}
  </array>
  <key>RunAtLoad</key>
  <true/>
  <key>KeepAlive</key>
  <dict>
    <key>SuccessfulExit</key>
    <false/>
  </dict>
  <key>ProcessType</key>
  <string>Interactive</string>
  <key>StandardOutPath</key>
  ${text(`${logs}/orlend.out.log`)}
  <key>StandardErrorPath</key>
  ${text(`${logs}/orlend.err.log`)}
</dict>
</plist>
`
}

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}
/**
 * A single pass, so the ampersand of an entity just put in is not escaped again: a&<b becomes
 * a&amp;&lt;b.
 */
const text = (value: string) =>
  `<string>${value.replace(/[&<>"']/g, (character) => ENTITIES[character]!)}</string>`

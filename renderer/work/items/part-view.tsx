/*
 * Shows one part of an agent's work according to its kind: text as text, data as readable JSON, an
 * address as a link or a picture, raw bytes as a picture or as a plain file row. Where a picture
 * cannot be drawn, the plainer form takes its place. A picture on the web takes a detour:
 * WebPicture asks the bridge for it and draws what comes back. Text and raw parts carry their
 * content with them, so SaveButton can hand both to download, which builds the file in memory.
 */
import { Download, File, Link } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import type { ReactNode } from 'react'
import { readableJson } from '../../../shared/foreign-json.ts'
import { isDrawnPicture } from '../../../shared/work/drawn-pictures.ts'
import type { Part } from '../../../shared/work/types.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { Button } from '../../ui/button.tsx'
import { Picture } from '../../ui/picture.tsx'
import { AgentText } from './agent-text.tsx'
import css from './part-view.module.css'
import { imageSrc, isWebAddress, plainAddress } from './parts.ts'

type RawPart = Extract<Part, { kind: 'raw' }>
type SavedPart = Extract<Part, { kind: 'raw' | 'text' }>

interface PartViewProps {
  part: Part
  /** Of the file that it is saved as. */
  filename: string
  /** Names pictures on the web, and fetches none: an agent could write what it has read into their addresses. */
  isOffline?: boolean
}

/** One piece of what an agent has handed in. Whatever stands in it is shown and never interpreted. */
export function PartView({ part, filename, isOffline }: PartViewProps) {
  const image = imageSrc(part)
  switch (part.kind) {
    case 'text':
      return (
        <div className={css.text}>
          <SaveButton part={part} filename={filename}>
            Save
          </SaveButton>
          <AgentText>{part.text}</AgentText>
        </div>
      )
    case 'data':
      return (
        <div className={css.data}>
          <Data value={part.data} />
        </div>
      )
    case 'url':
      // Three things lead to the bare address: it does not look like a picture, the view is
      // offline, or it is not http(s). An address with the scheme "file" that ends in .png passes
      // the first check and fails the last, and Address then shows it as text without a link.
      if (!image || isOffline || !isWebAddress(part.url))
        return <Address url={part.url}>{plainAddress(part.url)}</Address>
      return (
        <figure className={css.image}>
          <Address url={part.url}>
            <WebPicture url={part.url} name={filename} />
            <span className={css.original}>
              <Link aria-hidden="true" /> Open original
            </span>
          </Address>
        </figure>
      )
    case 'raw':
      // A media type that begins with "image/" is not enough here: isDrawnPicture has to accept it
      // too, or the part is offered as a file to save.
      if (!image || !isDrawnPicture(part.mediaType)) return <Bytes part={part} filename={filename} />
      return (
        <figure className={css.image}>
          <Picture src={image} alt={filename} instead={<MissingPicture />} />
          <SaveButton part={part} filename={filename}>
            <Download aria-hidden="true" /> Download
          </SaveButton>
        </figure>
      )
  }
}

function Data({ value }: { value: unknown }) {
  const text = useMemo(() => readableJson(value), [value])
  return <AgentText>{text}</AgentText>
}

function Address({ url, children }: { url: string; children: ReactNode }) {
  if (!isWebAddress(url)) return <p className={css.address}>{children}</p>
  return (
    <a className={css.address} href={url} target="_blank" rel="noreferrer noopener">
      {children}
    </a>
  )
}

/** The page asks no address that an agent names: the main process does, and only on the public web. */
function WebPicture({ url, name }: { url: string; name: string }) {
  // Undefined while the answer is awaited, null when there is no picture, otherwise the source to
  // draw.
  const [src, setSrc] = useState<string | null>()
  useEffect(() => {
    // Without a bridge, or without this method on it, the answer is null at once. A rejected call
    // ends in null as well, so the waiting text does not stay for good.
    const asking = getOrlendApi()?.browserPicture?.(url) ?? Promise.resolve(null)
    asking.then(setSrc, () => setSrc(null))
  }, [url])
  if (src === undefined) return <p className={css.missing}>Fetching the picture…</p>
  return src === null ? <MissingPicture /> : <Picture src={src} alt={name} instead={<MissingPicture />} />
}

const MissingPicture = () => <p className={css.missing}>This picture cannot be shown.</p>

function Bytes({ part, filename }: { part: RawPart; filename: string }) {
  // Worked out from the length alone, without decoding: four characters of base64 stand for three
  // bytes, so 8 characters without padding give 6.
  const size = Math.ceil((part.bytesBase64.length * 3) / 4)
  return (
    <div className={css.file}>
      <File aria-hidden="true" />
      <strong>{part.mediaType ?? 'Binary data'}</strong>
      <span>{size.toLocaleString()} bytes</span>
      <SaveButton part={part} filename={filename}>
        Save
      </SaveButton>
    </div>
  )
}

function SaveButton({
  part,
  filename,
  children,
}: {
  part: SavedPart
  filename: string
  children: ReactNode
}) {
  const [damaged, setDamaged] = useState(false)
  const save = () => {
    // Decoding happens on the click, and atob throws on text that is not base64. The button then
    // stays disabled and says so, as another try would meet the same bytes.
    try {
      download(part, filename)
    } catch {
      setDamaged(true)
    }
  }
  return (
    <Button size="xs" disabled={damaged} onClick={save}>
      {damaged ? 'Damaged file' : children}
    </Button>
  )
}

function download(part: SavedPart, filename: string): void {
  // The string from atob holds one character for one byte, with codes from 0 to 255. Taking the
  // codes keeps the bytes as they are: "A" becomes 65. Passed to Blob as a string, codes above 127
  // would be written as two bytes of UTF-8.
  const url = URL.createObjectURL(
    part.kind === 'text'
      ? new Blob([part.text], { type: 'text/plain' })
      : new Blob([Uint8Array.from(atob(part.bytesBase64), (char) => char.charCodeAt(0))], {
          type: part.mediaType ?? 'application/octet-stream',
        }),
  )
  const link = document.createElement('a')
  link.href = url
  link.download = filename
  link.click()
  // An object URL keeps its blob in memory until it is revoked or the page goes away.
  URL.revokeObjectURL(url)
}

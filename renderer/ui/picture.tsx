import { useState } from 'react'
import type { ReactNode } from 'react'

/** As many as the largest cameras take. Each needs four bytes once it is drawn. */
const MOST_PIXELS = 100_000_000

interface PictureProps {
  src: string
  alt: string
  className?: string | undefined
  /** Stands there when it cannot be drawn. */
  instead?: ReactNode
}

/**
 * A picture that somebody else has made. A few kilobytes can unfold into more memory than the page may have, so nothing
 * is drawn before its size is known.
 */
export const Picture = (props: PictureProps) => <NewPicture key={props.src} {...props} />

function NewPicture({ src, alt, className, instead }: PictureProps) {
  const [fits, setFits] = useState<boolean>()
  if (fits === false) return instead
  return (
    <img
      src={src}
      alt={alt}
      className={className}
      decoding="async"
      style={fits ? undefined : { display: 'none' }}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
        setFits(naturalWidth * naturalHeight <= MOST_PIXELS)
      }
      onError={() => setFits(false)}
    />
  )
}

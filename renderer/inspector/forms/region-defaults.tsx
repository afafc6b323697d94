/*
 * Edits what new herdr and page nodes inside a region start with. The stored defaults are nested
 * and partly optional, while the form works on a flat record of strings: draftsOf goes one way and
 * defaultsOf the other. The folder paths are not edited here, but they travel with each write so
 * that they are kept.
 */
import type { DevevRegionDefaults, GroupNode } from '../../../shared/canvas/types.ts'
import { stripEmptyRegionPaths } from '../../../shared/canvas/region-defaults.ts'
import { setRegionDefaults } from '../../app/document/setters.ts'
import { Button } from '../../ui/button.tsx'
import { DraftInput, useDrafts } from './draft-field.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'

/**
 * The order here is the order on screen. The const assertion keeps the names as literals, from
 * which the Drafts type is made. A new row makes draftsOf fail to compile until it fills the name,
 * but defaultsOf must be extended by hand or the text is not stored.
 */
const FIELDS = [
  {
    name: 'host',
    caption: 'herdr host',
    label: 'herdr host',
    placeholder: 'local · host id from Settings → Hosts',
  },
  { name: 'session', caption: 'herdr session', label: 'herdr session', placeholder: 'default (unnamed)' },
  {
    name: 'workspaceId',
    caption: 'herdr workspace id',
    label: 'herdr workspace',
    placeholder: 'workspace id from herdr',
  },
  { name: 'tabId', caption: 'herdr tab id', label: 'herdr tab', placeholder: 'optional tab id' },
  { name: 'pageUrl', caption: 'page url', label: 'page url', placeholder: 'https://…' },
  { name: 'pageProfile', caption: 'page profile', label: 'page profile', placeholder: 'personal' },
  { name: 'pageHost', caption: 'page host', label: 'page host', placeholder: 'local · browser host id' },
] as const

type Drafts = { readonly [Name in (typeof FIELDS)[number]['name']]: string }

/** What panes and pages start with that are made inside the region. */
export function RegionDefaultsControl({ node }: { node: GroupNode }) {
  const defaults = node.devev?.region?.defaults
  const stored = draftsOf(defaults)
  // The seven fields share one set of drafts, so a commit from any of them writes the whole
  // record, including what was typed in the others.
  const [drafts, change] = useDrafts(stored)
  const paths = defaults?.paths
  // Counts the paths that remain once the empty ones are stripped. Without any paths this is 0 and
  // the line is not shown.
  const count = Object.keys(stripEmptyRegionPaths(paths) ?? {}).length
  return (
    <Section label="spawn defaults">
      <p className={css.note}>
        Stamped onto new herdr/page nodes inside this region. Actor folder paths are set from the region
        toolbar (folder icon). Not live rebind — edit a node after create to override.
      </p>
      {count > 0 && (
        <p className={css.amber}>
          {count} host folder {count === 1 ? 'path' : 'paths'} · region toolbar → folder
        </p>
      )}
      <div className={css.pairs}>
        {FIELDS.map(({ name, caption, label, placeholder }) => (
          <DraftInput
            key={name}
            caption={caption}
            aria-label={`Region ${label} default`}
            placeholder={placeholder}
            stored={stored[name]}
            draft={drafts[name]}
            onDraft={(text) => change({ [name]: text })}
            onCommit={() => setRegionDefaults(node.id, defaultsOf(drafts, paths))}
          />
        ))}
      </div>
      <Button
        size="xs"
        onClick={() => {
          // Empties the fields as well, text that was typed but not stored included; otherwise the
          // next commit could bring it back.
          change(draftsOf(undefined))
          // Leaves out herdr and page but hands the paths on, since clearing is meant for the
          // fields shown here.
          setRegionDefaults(node.id, { paths })
        }}
      >
        clear defaults
      </Button>
    </Section>
  )
}

export const draftsOf = ({ herdr, page }: DevevRegionDefaults = {}): Drafts => ({
  host: herdr?.host ?? '',
  // The placeholder names the default one: a text would stand in the way of the next.
  session: herdr?.session ?? '',
  workspaceId: herdr?.workspaceId ?? '',
  tabId: herdr?.tabId ?? '',
  pageUrl: page?.url ?? '',
  pageProfile: page?.profile ?? '',
  pageHost: page?.host ?? '',
})

/** Without a host there are no defaults for panes. */
export function defaultsOf(drafts: Drafts, paths: DevevRegionDefaults['paths']): DevevRegionDefaults {
  const { host, workspaceId, tabId } = drafts
  // Both '' and ' default ' become null, the stored form of the unnamed session, and draftsOf
  // turns null back into an empty field. A name such as ' build ' is stored as 'build'. The other
  // fields are passed on as typed.
  const session = drafts.session.trim()
  return {
    herdr: { host, session: session === '' || session === 'default' ? null : session, workspaceId, tabId },
    page: { url: drafts.pageUrl, profile: drafts.pageProfile, host: drafts.pageHost },
    paths,
  }
}

/*
 * Lets the user pick from the avatar library in two steps, and the chosen group decides which one
 * shows: without a group a searchable grid of groups, with one the looks in it. Picks go to the
 * shared avatars store, whose new state comes back through useAvatars and redraws the panel. Only
 * the search text and the mark of a broken picture are local. Both grids are drawn by the same
 * generic tiles, fed with a listing.
 */
import { MagnifyingGlassIcon } from '@phosphor-icons/react'
import { useState } from 'react'
import { ChoiceGrid, PictureChoice } from '../../panels/choice-grid'
import { Button } from '../../shell/ui/button'
import { Input } from '../../shell/ui/fields'
import { Tip } from '../../shell/ui/tip'
import { Failure } from '../failure'
import { useNarrationPanel, useTexts } from '../panel-context'
import type { Listing } from './avatars'
import { useAvatars } from './use-avatars'

/** Chooses somebody of the avatar service's library: first the person, then one of their looks. */
export function LibraryPicker() {
  const group = useAvatars(({ choices }) => choices.group)
  return group ? <Looks name={group.name} /> : <Groups />
}

function Groups() {
  const { avatars } = useNarrationPanel().narration
  const groups = useAvatars((state) => state.groups)
  // Lives only while this grid is mounted: opening a group drops the text, while the groups found
  // stay in the store.
  const [text, setText] = useState('')
  const t = useTexts()
  return (
    <>
      <div className="relative">
        <MagnifyingGlassIcon size={14} className="pointer-events-none absolute top-2.25 left-2.5 text-muted-foreground" />
        <Input
          type="search" aria-label={t('avatar.search')} placeholder={t('avatar.searchExample')} value={text} className="pl-7.5"
          onChange={(event) => setText(event.target.value)}
          onKeyDown={({ key }) => {
            // A search starts with Enter, not with each letter. When several overlap, the store
            // takes only the answer to the latest.
            if (key === 'Enter') void avatars.search(text)
          }}
        />
      </div>
      <Tiles
        label={t('avatar.source.library')} listing={groups} loading={t('avatar.loadingGroups')} none={t('avatar.noGroups')} chosen={null}
        hintOf={({ name, numLooks }) => t('avatar.groupHint', { name, count: numLooks })} onChoose={(group) => avatars.openGroup(group)}
      />
    </>
  )
}

function Looks({ name }: { name: string }) {
  const { narration: { avatars }, editor } = useNarrationPanel()
  const looks = useAvatars((state) => state.looks)
  const lookId = useAvatars(({ choices }) => choices.lookId)
  const t = useTexts()
  return (
    <>
      <Button variant="ghost" size="sm" className="-ml-2.5 max-w-full justify-self-start" onClick={() => avatars.closeGroup()}>
        <span className="truncate">← {name}</span>
      </Button>
      <Tiles
        label={name} listing={looks} loading={t('avatar.loadingLooks')} chosen={lookId} hintOf={(look) => look.name}
        onChoose={(look) => {
          // The store keeps only the id of the look. The editor needs the whole look to show it,
          // so it is told separately.
          avatars.choose({ lookId: look.id })
          editor.showAvatarLook(look)
        }}
      />
    </>
  )
}

/**
 * The part that groups and looks have in common, which is all that the tiles themselves read.
 * Anything more, such as numLooks, is reached through hintOf.
 */
interface Person {
  id: string
  name: string
  previewUrl: string | null
}

interface TilesProps<Item extends Person> {
  label: string
  listing: Listing<Item>
  loading: string
  /**
   * Without it an empty listing shows no message, as is the case for looks.
   */
  none?: string
  chosen: string | null
  hintOf: (item: Item) => string
  onChoose: (item: Item) => void
}

/**
 * Items can stand below the loading text or an error, since a search keeps the earlier ones. The
 * text for an empty result waits until loading has ended without an error; items that are still
 * null show neither it nor a grid.
 */
function Tiles<Item extends Person>({ label, listing: { items, isLoading, error }, loading, none, chosen, hintOf, onChoose }: TilesProps<Item>) {
  return (
    <>
      {isLoading && <p role="status" className="text-xs text-muted-foreground">{loading}</p>}
      <Failure text={error} />
      {!isLoading && !error && items?.length === 0 && none && <p className="text-xs text-muted-foreground">{none}</p>}
      {items && items.length > 0 && (
        // The library may hold hundreds, and the settings below must stay within reach.
        <div tabIndex={-1} className="-m-1 max-h-80 overflow-y-auto p-1 outline-none">
          <ChoiceGrid label={label} value={chosen} columns={3}>
            {items.map((item) => (
              <Tip key={item.id} text={hintOf(item)}>
                <PictureChoice
                  value={item.id} aria-label={item.name} onClick={() => onChoose(item)}
                  className="relative aspect-3/4 overflow-hidden rounded-lg after:absolute after:inset-0 after:rounded-[inherit] aria-checked:after:ring-3 aria-checked:after:ring-accent aria-checked:after:ring-inset"
                >
                  <Portrait {...item} />
                </PictureChoice>
              </Tip>
            ))}
          </ChoiceGrid>
        </div>
      )}
    </>
  )
}

function Portrait({ name, previewUrl }: Person) {
  // Once the picture has failed, the name stands in its place for as long as the tile is mounted.
  // Tiles are keyed by id, so the mark stays with its item.
  const [isBroken, setIsBroken] = useState(false)
  if (!previewUrl || isBroken) return <span className="grid size-full place-content-center px-1 text-xs leading-tight wrap-anywhere">{name}</span>
  return (
    <>
      <img src={previewUrl} alt="" loading="lazy" className="size-full object-cover" onError={() => setIsBroken(true)} />
      <span className="absolute inset-x-0 bottom-0 truncate bg-black/60 px-1.5 py-1 text-[11px] leading-tight text-white">{name}</span>
    </>
  )
}

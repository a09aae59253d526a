/*
 * Turns one item of a row into its block. The variant decides which content is drawn, and audio
 * goes to a component of its own. Items too narrow for content get the bare frame before that
 * choice is made. The outer component is memoized, so an item must remain the same object while
 * nothing in it changes, or its block is drawn again.
 */
import { FilmStripIcon, GaugeIcon, MagnifyingGlassPlusIcon, SparkleIcon, SpeakerSlashIcon, TextTIcon } from '@phosphor-icons/react'
import { memo } from 'react'
import { itemName, speedLabel, type AnnotationItem, type ClipItem, type TimelineItemData, type ZoomItem } from '../model/timeline-items'
import { zoomDepthScales } from '../model/zoom'
import { AudioTimelineItem } from './audio-timeline-item'
import { Block, BlockFrame, BlockLabel } from './block'

export interface TimelineItemProps<Item extends TimelineItemData = TimelineItemData> {
  item: Item
  isSelected: boolean
}

const ClipBlock = ({ item, isSelected }: TimelineItemProps<ClipItem>) => {
  // An absent speed stays undefined, which both leaves out the badge and tells the block that the
  // clip is not retimed.
  const speed = item.speedValue === undefined ? undefined : speedLabel(item.speedValue)
  return (
    <Block id={item.id} span={item.span} variant="clip" name={itemName(item)} isSelected={isSelected} isFast={speed !== undefined}>
      <FilmStripIcon size={13} />
      <span>Clip</span>
      {speed && <span className="rounded bg-current/15 px-1 tabular group-data-[selected=true]/block:bg-black/20">{speed}</span>}
      {item.muted && <SpeakerSlashIcon size={13} aria-label="Muted" />}
      {item.retimeGroupId && <GaugeIcon size={13} aria-label="Speed point" />}
      {item.hasLook && <SparkleIcon size={13} aria-label="Has a look" />}
      {item.transitionIn && (
        <span title={`Transition in: ${item.transitionIn.replace('-', ' ')}`} className="absolute inset-y-0 left-0 w-1 bg-current opacity-60" />
      )}
    </Block>
  )
}

/**
 * The depth is a key into the table of scales, whose entry is shown as the factor. A mode other
 * than manual reads as Auto.
 */
const ZoomBlock = ({ item, isSelected }: TimelineItemProps<ZoomItem>) => (
  <Block id={item.id} span={item.span} variant="zoom" name={itemName(item)} isSelected={isSelected}>
    <MagnifyingGlassPlusIcon size={13} />
    <span className="tabular">{`${zoomDepthScales[item.zoomDepth]}×`}</span>
    <span className="opacity-80">{item.zoomMode === 'manual' ? 'Manual' : 'Auto'}</span>
  </Block>
)

const AnnotationBlock = ({ item, isSelected }: TimelineItemProps<AnnotationItem>) => (
  <Block id={item.id} span={item.span} variant="annotation" name={itemName(item)} isSelected={isSelected}>
    <BlockLabel icon={<TextTIcon size={13} className="shrink-0" />} text={item.label} />
  </Block>
)

/**
 * A region's block. Drawn anew only when the region itself has changed. A tiny one shows no more than its colour: an hour's
 * recording seen whole has hundreds of them.
 */
export const TimelineItem = memo(function TimelineItem({ item, isSelected, isTiny }: TimelineItemProps & { isTiny: boolean }) {
  // The spread hands over id, span and variant along with the item's other fields, and the props
  // after it win over fields of the same name. Speed is tested as in the full clip block, so a
  // clip keeps its fast look when zooming makes it tiny.
  if (isTiny) return <BlockFrame {...item} name={itemName(item)} isSelected={isSelected} isFast={item.variant === 'clip' && item.speedValue !== undefined} />
  // Each case narrows the item to the type its block expects. A new variant needs a case here, or
  // nothing is returned for it.
  switch (item.variant) {
    case 'clip':
      return <ClipBlock item={item} isSelected={isSelected} />
    case 'zoom':
      return <ZoomBlock item={item} isSelected={isSelected} />
    case 'annotation':
      return <AnnotationBlock item={item} isSelected={isSelected} />
    case 'audio':
      return <AudioTimelineItem item={item} isSelected={isSelected} />
  }
})

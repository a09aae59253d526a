import { useEffect, useMemo } from 'react'
import { pageObjects } from '../shell/page-objects'
import { AvatarView } from './avatar/avatar-view'
import type { Narration } from './narration'
import { NarrationLog } from './narration-log'
import { PanelContext } from './panel-context'
import { showNarration } from './show-narration'
import { Studio } from './studio/studio'

export interface NarrationPanelProps {
  narration: Narration
  /** "log" is the rail's "Narration". */
  view: 'log' | 'avatar'
}

/** The panel of the rail's "Narration" and "Avatar", with the studio beside the preview. */
export function NarrationPanel({ narration, view }: NarrationPanelProps) {
  useEffect(() => showNarration(narration), [narration])
  const panel = useMemo(() => ({ narration, editor: narration.editor }), [narration])
  if (!pageObjects.wrenlow) return null
  return (
    <PanelContext value={panel}>
      {view === 'avatar' ? <AvatarView /> : <NarrationLog />}
      <Studio view={view} />
    </PanelContext>
  )
}

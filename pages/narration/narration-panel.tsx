import { useEffect, useLayoutEffect, useMemo } from 'react'
import { pageObjects } from '../shell/page-objects'
import { AvatarView } from './avatar/avatar-view'
import type { Narration } from './narration'
import type { NarrationInputs } from './narration-inputs'
import { NarrationLog } from './narration-log'
import { PanelContext } from './panel-context'
import { showNarration } from './show-narration'
import { Studio } from './studio/studio'

export interface NarrationPanelProps {
  narration: Narration
  /** "log" is the rail's "Narration". */
  view: 'log' | 'avatar'
  inputs: NarrationInputs
}

/** The panel of the rail's "Narration" and "Avatar", with the studio beside the preview. */
export function NarrationPanel({ narration, view, inputs }: NarrationPanelProps) {
  useLayoutEffect(() => narration.setInputs(inputs), [narration, inputs])
  useEffect(() => showNarration(narration), [narration])
  const panel = useMemo(() => ({ narration, inputs }), [narration, inputs])
  if (!pageObjects.wrenlow) return null
  return (
    <PanelContext value={panel}>
      {view === 'avatar' ? <AvatarView /> : <NarrationLog />}
      <Studio view={view} />
    </PanelContext>
  )
}

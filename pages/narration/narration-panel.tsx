import { createContext, use, useEffect, useLayoutEffect } from 'react'
import { useStore } from 'zustand'
import { pageObjects } from '../shell/page-objects'
import { AvatarView } from './avatar/avatar-view'
import type { Narration, NarrationState } from './narration'
import type { NarrationInputs } from './narration-inputs'
import type { NarrationWorkState } from './narration-work'

export interface NarrationPanelProps {
  narration: Narration
  view: 'log' | 'avatar'
  inputs: NarrationInputs
}

const PanelContext = createContext<Omit<NarrationPanelProps, 'view'> | null>(null)

function usePanel() {
  const panel = use(PanelContext)
  if (!panel) throw new Error('The narration studio must be shown within its panel')
  return panel
}

/** What the views act on: the narration, and the editor's side of it. */
export const useNarrationPanel = usePanel

export const useNarration = <Value,>(select: (state: NarrationState) => Value): Value => useStore(usePanel().narration.store, select)

/** A value of the open recording's narration. */
export const useNarrationWork = <Value,>(select: (state: NarrationWorkState) => Value): Value =>
  useStore(useNarration(({ work }) => work).store, select)

/** The panel of the rail's "Narration" and "Avatar", with the studio beside the preview. */
export function NarrationPanel({ narration, view, inputs }: NarrationPanelProps) {
  useLayoutEffect(() => narration.setInputs(inputs), [narration, inputs])
  useEffect(() => narration.start(), [narration])
  if (!pageObjects.wrenlow) return null
  return <PanelContext value={{ narration, inputs }}>{view === 'avatar' ? <AvatarView /> : null}</PanelContext>
}

/*
 * Redraws the calling component when the selected part of the avatars state changes.
 */
import { useStore } from 'zustand'
import { useNarrationPanel } from '../panel-context'
import type { AvatarsState } from './avatars'

export const useAvatars = <Value>(select: (state: AvatarsState) => Value): Value => useStore(useNarrationPanel().narration.avatars.store, select)

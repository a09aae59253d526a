/*
 * Gives a React component a ScreenRecorder that is made once, connected while the component is
 * mounted, and rendered again from its store on change.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { pageObjects } from '../../shell/page-objects'
import type { RecorderMessages } from './recorder-messages'
import { idleRecorder, ScreenRecorder, type ScreenRecorderState } from './screen-recorder'

/**
 * Hooks must run on every render, so `useStore` needs a store even when there is no recorder.
 */
const nothingRecords = createStore(() => idleRecorder)

/** The one recorder of the bar's page; null in a page without a host. */
export function useScreenRecorder(messages: RecorderMessages): [ScreenRecorder | null, ScreenRecorderState] {
  // The initializer runs for the first render only: later `messages` are not passed on.
  const [recorder] = useState(() => (pageObjects.appApi ? new ScreenRecorder(pageObjects.appApi, messages) : null))
  useEffect(() => recorder?.connect(), [recorder])
  return [recorder, useStore(recorder?.state ?? nothingRecords)]
}

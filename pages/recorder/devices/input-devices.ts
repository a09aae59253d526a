// The microphones and cameras of the machine, followed while somebody looks at them or uses them.

import { useEffect, useState } from 'react'
import { releaseDevices } from './release-devices'

export interface InputDevice {
  /** "default" stands for whatever the system uses. */
  deviceId: string
  label: string
  groupId: string
}

type Kind = 'microphone' | 'camera'

const kinds = {
  microphone: { deviceKind: 'audioinput', request: { audio: true }, name: (device: InputDevice) => `Microphone ${device.deviceId.slice(0, 8)}` },
  camera: { deviceKind: 'videoinput', request: { video: true }, name: (_: InputDevice, place: number) => `Camera ${place + 1}` },
} as const

/** The engine finds out only when it is asked that a sound server is back, and its microphones with it. */
const LOOK_AGAIN_MS = 2000

const alreadyAskedFor = new Set<Kind>()

async function listInputs(kind: Kind): Promise<InputDevice[]> {
  const { deviceKind, request, name } = kinds[kind]
  const list = async () => (await navigator.mediaDevices.enumerateDevices()).filter((device) => device.kind === deviceKind)
  let devices = await list()

  // The system hides the names until the page has used a device once.
  if (devices.length && devices.every((device) => !device.label) && !alreadyAskedFor.has(kind)) {
    alreadyAskedFor.add(kind)
    const stream = await navigator.mediaDevices.getUserMedia(request)
    devices = await list().finally(() => releaseDevices(stream))
  }
  return devices.map((device, place) => ({
    deviceId: device.deviceId, groupId: device.groupId, label: device.label || name(device, place),
  }))
}

/** Null until they have been listed; what cannot be listed cannot be used. */
export function useInputDevices(kind: Kind, enabled: boolean): InputDevice[] | null {
  const [devices, setDevices] = useState<InputDevice[] | null>(null)

  useEffect(() => {
    if (!enabled || !navigator.mediaDevices) return
    let newest = 0
    let later: ReturnType<typeof setTimeout> | undefined
    const refresh = async () => {
      const listing = ++newest
      const listed = await listInputs(kind).catch(() => [])
      if (listing !== newest) return
      setDevices((known) => known?.length === 0 && listed.length === 0 ? known : listed)
      clearTimeout(later)
      if (listed.length === 0) later = setTimeout(refresh, LOOK_AGAIN_MS)
    }
    void refresh()
    navigator.mediaDevices.addEventListener('devicechange', refresh)
    return () => {
      newest = Infinity
      clearTimeout(later)
      navigator.mediaDevices.removeEventListener('devicechange', refresh)
    }
  }, [kind, enabled])

  return devices
}

/** The device to use: the one chosen while it is there, else the system's, else the first. */
export function pickInput(devices: InputDevice[], chosenId: string | undefined): string | undefined {
  const listed = (id: string | undefined) => devices.some((device) => device.deviceId === id)
  if (chosenId && listed(chosenId)) return chosenId
  return listed('default') ? 'default' : devices[0]?.deviceId
}

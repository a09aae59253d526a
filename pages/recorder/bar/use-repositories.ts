/*
 * Loads the repositories of the signed-in owner or tester and starts again from an empty list when
 * that person changes. Each refresh takes a number from a shared counter, and an answer counts
 * only while its number is the newest.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { AuthStatus, ServiceRepo } from '../../../bridge/service-records'
import { getReporterBridge } from '../../account/reporter-bridge'

interface Repositories {
  list: readonly ServiceRepo[]
  loading: boolean
}

/** Those of whoever is signed in; somebody else's are never shown to them, however late they come. */
export function useRepositories(status: AuthStatus | null): Repositories & { refresh: () => void } {
  // A string, so that a new status object for the same person leaves refresh, and with it the
  // effect, alone.
  const person = status && (status.loggedIn ? `owner ${status.userId}` : status.tester && `tester ${status.tester.email} ${status.tester.name}`)
  const [repositories, setRepositories] = useState<Repositories>({ list: [], loading: false })
  const latest = useRef(0)

  const refresh = useCallback(() => {
    latest.current += 1
    if (!person) return
    const turn = latest.current
    setRepositories(({ list }) => ({ list, loading: true }))
    void getReporterBridge()?.getRepos().catch(() => null).then((found) => {
      // A failed request arrives as null and keeps the list already shown.
      if (turn === latest.current) setRepositories(({ list }) => ({ list: found ?? list, loading: false }))
    })
  }, [person])

  useEffect(() => {
    setRepositories({ list: [], loading: false })
    refresh()
    return () => {
      // Makes the number of a request still under way outdated, so its answer is dropped.
      latest.current += 1
    }
  }, [refresh])
  return { ...repositories, refresh }
}

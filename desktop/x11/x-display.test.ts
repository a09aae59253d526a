/*
 * Checks that a refused socket counts as the end of the connection, with one address or several,
 * while an X server's numbered error does not.
 */
import { connect } from 'node:net'
import { expect, test } from 'vitest'
import { isConnectionError } from './x-display'

test.each([[['127.0.0.1']], [['127.0.0.1', '127.0.0.2']]])('nobody who listens at %s is an end of the connection', async (addresses) => {
  const error = await new Promise<Error>((resolve) => connect({
    host: 'localhost', port: 1, autoSelectFamily: true,
    lookup: (_, __, answer) => answer(null, addresses.map((address) => ({ address, family: 4 }))),
  }).on('error', resolve))
  expect(isConnectionError(error)).toBe(true)
  expect(isConnectionError(Object.assign(new Error('Bad Window'), { error: 3 }))).toBe(false)
})

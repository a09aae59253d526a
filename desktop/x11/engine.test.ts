import { expect, test } from 'vitest'
import { joinFeatures } from './engine'

test('lists of features are joined, since the engine heeds only the last one', () => {
  expect(joinFeatures(['--disable-features=A,B', '--x', '--enable-features=C', '--disable-features=B,D=1/2']))
    .toEqual(['--x', '--disable-features=A,B,D=1/2', '--enable-features=C'])
})

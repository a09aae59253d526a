import reactHooks from 'eslint-plugin-react-hooks'
import tseslint from 'typescript-eslint'

/** Forbids imports that would cut through the walls between rooms. */
const walls = (files, group, message) => ({
  files,
  ignores: ['**/*.test.ts', '**/*.test.tsx'],
  rules: { 'no-restricted-imports': ['error', { patterns: [{ group, message }] }] },
})

export default tseslint.config(
  { ignores: ['dist*/**', 'node_modules/**', 'public/**', 'coverage/**', 'e2e/output/**', 'bench/output/**'] },
  ...tseslint.configs.recommended,
  {
    files: ['pages/**/*.{ts,tsx}'],
    plugins: { 'react-hooks': reactHooks },
    rules: { 'react-hooks/rules-of-hooks': 'error', 'react-hooks/exhaustive-deps': 'error' },
  },
  {
    rules: {
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' }],
      'no-console': 'off',
    },
  },
  walls(
    ['pages/model/**/*.ts'],
    ['**/bridge/**', '**/host/**', '**/desktop/**', '**/shell/**', '**/render/**', '**/editor/**', 'react', 'node:*'],
    'The model is plain data and pure functions: it imports nothing from outside itself.',
  ),
  walls(['pages/**/*.{ts,tsx}'], ['**/host/**', '**/desktop/**', 'node:*'], 'Pages reach the host only through the bridge.'),
  walls(['desktop/**/*.ts'], ['**/host/**', '**/pages/**'], 'The desktop layer knows nothing of the application on top of it.'),
  walls(
    ['host/media/**/*.ts'],
    ['**/library/**', '**/capture/**', '**/export/**'],
    'What serves and checks media knows nothing of those who make and keep them.',
  ),
  walls(['host/library/**/*.ts'], ['**/capture/**', '**/export/**'], 'Recorders and exports use the library, not the other way round.'),
)

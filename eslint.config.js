/*
 * Sets the linting for the whole project: recommended TypeScript rules everywhere, and on top of
 * them rules for single folders that keep code to the project's own ways, such as reaching the
 * host through pageObjects and files through answering-files. The rule about rooms comes from a
 * script of the project.
 */
import reactHooks from 'eslint-plugin-react-hooks'
import tseslint from 'typescript-eslint'
import { doors } from './scripts/rooms.mjs'

/**
 * The blocks add up for each file. A block with nothing but "ignores" takes files out of linting
 * altogether, while "ignores" beside rules holds for that block alone: pages/model/arbitraries.ts
 * is free of rooms/doors but still gets the recommended rules.
 */
export default tseslint.config(
  { ignores: ['dist*/**', 'node_modules/**', 'public/**', 'coverage/**'] },
  ...tseslint.configs.recommended,
  {
    files: ['pages/**/*.{ts,tsx}'],
    plugins: { 'react-hooks': reactHooks },
    rules: { 'react-hooks/rules-of-hooks': 'error', 'react-hooks/exhaustive-deps': 'error' },
  },
  {
    files: ['pages/**/*.{ts,tsx}'],
    ignores: ['**/*.test.{ts,tsx}', 'pages/shell/page-objects.ts'],
    rules: {
      'no-restricted-properties': ['error', ...['appApi', 'wrenlow'].map((property) => ({
        object: 'window',
        property,
        message: `It is empty while an extension starts. Use pageObjects.${property} of pages/shell/page-objects.ts.`,
      }))],
    },
  },
  {
    // What these open is named by projects, notes and settings.
    files: ['host/{library,media,capture,captions}/**/*.ts'],
    ignores: ['**/*.test.ts'],
    rules: {
      '@typescript-eslint/no-restricted-imports': ['error', { paths: [{
        name: 'node:fs/promises',
        allowTypeImports: true,
        message: 'A disk that says nothing is waited for without an end. Use host/storage/answering-files.ts.',
      }] }],
    },
  },
  {
    // The compiler reads none of these.
    files: ['**/*.{js,mjs}'],
    languageOptions: { globals: Object.fromEntries(['console', 'process', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Buffer', 'URL', 'fetch'].map((name) => [name, 'readonly'])) },
    rules: { 'no-undef': 'error' },
  },
  {
    rules: {
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' }],
      'no-console': 'off',
    },
  },
  {
    // Tests, and what makes up their data, may look into any room.
    ignores: ['**/*.test.{ts,tsx}', 'pages/model/arbitraries.ts'],
    plugins: { rooms: { rules: { doors } } },
    rules: { 'rooms/doors': 'error' },
  },
)

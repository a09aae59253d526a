// Narration panel and studio. Stays English in every language.

export const narrationTexts = {
  title: 'Narration',
  avatar: 'Avatar',
}

/**
 * The language codes as values, from which the `Language` type is derived.
 */
export const languages = ['fr', 'de', 'en', 'lb'] as const;
export type Language = (typeof languages)[number];

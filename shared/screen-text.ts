/** A text of the screens. The French stands beside its key; the other languages are in a `translations.json`. */
export interface Text {
  key: string;
  french: string;
}

/** A text in a table, translated later: `t(title.key, title.french)`. */
export const text = (key: string, french: string): Text => ({ key, french });

/** The wording of an official French form, which is the same in every language: its key has no translation. */
export const verbatim = (french: string): Text => ({ key: 'verbatim', french });

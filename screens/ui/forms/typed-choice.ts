import type { ComboboxItem, ComboboxParsedItem } from '@mantine/core';
import { fold } from '#shared/text.ts';
import { type Text, text } from '../../data/text.ts';

const isMatch = ({ label }: ComboboxItem, typed: string) => fold(label).includes(fold(typed.trim()));
/** Some names end with their code, such as "Pédiatrie (F28)". */
const isNamed = ({ label }: ComboboxItem, typed: string) => {
  const name = fold(label);
  return [name, / \(([a-z]\d+)\)$/.exec(name)?.[1]].includes(fold(typed.trim()));
};

/** What a text chooses when its field is left or, if that isn't clear, what to say in red below the text. */
type Meant<Option> = { option: Option; problem?: never } | { option?: never; problem: Text };

/**
 * Decides for a text that is left in a field with a complete list. It chooses what was typed in full, or the only match:
 * the first of several may not be the one that is meant, and one letter may be a slip.
 */
export function meantOption<Option>(
  typed: string,
  matches: readonly Option[],
  isNamed: (option: Option) => boolean,
): Meant<Option> {
  const named = matches.filter(isNamed);
  const [option, other] = named.length ? named : matches;
  if (option === undefined)
    return { problem: text('ui.unmatched', 'Introuvable : choisissez dans la liste') };
  if (other !== undefined)
    return { problem: text('ui.severalMatch', 'Plusieurs possibles : choisissez dans la liste') };
  if (!named.length && typed.trim().length < 2)
    return { problem: text('ui.notTaken', 'Choisissez dans la liste') };
  return { option };
}

/** The same for a list whose options are found by any part of their names. */
export const meantItem = (typed: string, items: readonly ComboboxItem[]): Meant<ComboboxItem> =>
  meantOption(
    typed,
    items.filter((item) => isMatch(item, typed)),
    (item) => isNamed(item, typed),
  );

/** Filters a list by what is typed. A name that is typed in full comes first: longer ones may hold it too. */
export const matchesIn = (options: readonly ComboboxParsedItem[], typed: string): ComboboxParsedItem[] =>
  options
    .flatMap((option): ComboboxParsedItem[] =>
      'group' in option
        ? [{ ...option, items: option.items.filter((item) => isMatch(item, typed)) }]
        : isMatch(option, typed)
          ? [option]
          : [],
    )
    .sort((one, other) => rank(one, typed) - rank(other, typed));

const rank = (option: ComboboxParsedItem, typed: string) =>
  'group' in option || !isNamed(option, typed) ? 1 : 0;

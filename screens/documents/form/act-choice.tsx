/*
 * Draws the step in which acts are ticked, before their cards are filled in. The parent owns the
 * ticks and the cards, and only the search text is kept here. Each tick gives the parent a new
 * array of codes; submitting gives it undefined instead, together with the cards of the ticked
 * acts. Those cards follow the sorted list, not the order of ticking.
 */
import { Checkbox, Stack, Text, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { emptyState } from '#shared/documents/forms/field-values.ts';
import type { Field, FormState } from '#shared/documents/forms/form-def.ts';
import { Form } from '../../ui/forms/form.tsx';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { byCode, type ListedAct, searchActs } from './acts.ts';
import { CodeLine } from './code-line.tsx';
import classes from './form.module.css';

interface Props {
  /** The form's list of acts. */
  list: Field;
  /** The acts that the nomenclature has for it. */
  listed: readonly ListedAct[];
  /**
   * The cards that the form holds already. They are reused for acts that stay ticked, and give a
   * label to codes that the nomenclature lacks.
   */
  cards: readonly FormState[];
  ticked: readonly string[];
  /**
   * An array replaces the ticks. Undefined ends the step, and the changes then carry the new
   * cards.
   */
  setTicked(ticked: string[] | undefined, changes?: FormState): void;
  onCancel(): void;
}

/** The first step of a prescription of acts. A code that the nomenclature lacks can be typed and ticked. */
export function ActChoice({ list: { name, item }, listed, cards, ticked, setTicked, onCancel }: Props) {
  const { t } = useTranslation();
  // The list must have an item with an act filter, since both are asserted and not checked.
  // Without a max, the number of acts has no limit.
  const { fields, add, max = Infinity, acts: filter } = item!;
  const [typed, setTyped] = useState('');
  const code = typed.trim().toUpperCase();
  // Needs letters, then a digit, and the filter's consent. "n10" becomes N10 and passes the first
  // test, while "N" alone remains a search text.
  const isCode = /^[A-Z]+\d\w*$/.test(code) && filter!.code.test(code);
  // Ticked codes get a row even if unlisted, so that they can be unticked. The Set prevents a
  // second row when the typed code is ticked already.
  const unlisted = [...new Set([...ticked, ...(isCode ? [code] : [])])]
    .filter((code) => !listed.some((act) => act.code === code))
    .map(
      (code): ListedAct => ({ code, label: String(cards.find((card) => card.code === code)?.label ?? '') }),
    );
  const all = [...listed, ...unlisted].sort(byCode);
  const shown = searchActs(all, typed, ticked);
  const isFull = ticked.length >= max;

  const tick = (code: string) =>
    setTicked(ticked.includes(code) ? ticked.filter((each) => each !== code) : [...ticked, code]);
  /** An act that has its card already keeps it. */
  const cardsOf = ({ code, label }: ListedAct): FormState[] => {
    // An act may have several cards, and all of them are kept. Acts that are no longer ticked
    // never get here, so their cards drop out of the list.
    const filled = cards.filter((card) => card.code === code);
    return filled.length ? filled : [{ ...emptyState(fields, { now: new Date() }), code, label }];
  };
  return (
    <Form
      guard={false}
      submit={t('actForms.next', 'Suivant')}
      isComplete={ticked.length > 0}
      onSubmit={() =>
        setTicked(undefined, { [name]: all.filter(({ code }) => ticked.includes(code)).flatMap(cardsOf) })
      }
      onCancel={onCancel}
    >
      <Stack
        gap="xs"
        className={classes.acts}
        onKeyDown={(event) =>
          ['ArrowDown', 'ArrowUp'].includes(event.key) && moveFocus(event, 'input:enabled')
        }
      >
        <TextInput
          data-field={name}
          label={t(add.key, add.french)}
          placeholder={t('recordForms.actPlaceholder', 'Code ou nom de l’acte')}
          description={
            isFull
              ? t('soinsInfirmiersModal.maxActes', 'Au plus {{max}} actes par ordonnance', { max })
              : !listed.length &&
                t(
                  'recordForms.noActs',
                  'La nomenclature chargée n’a pas ces actes. Tapez le code, puis son libellé.',
                )
          }
          leftSection={<IconSearch size={16} />}
          autoComplete="off"
          maxLength={100}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.ctrlKey || !typed.trim()) return;
            // Ticks the first match. In an empty field, Enter goes on to the next step.
            event.preventDefault();
            // Ticked acts are shown whatever is typed, and tick would untick them, so they are
            // passed over.
            const match = shown.find(({ code }) => !ticked.includes(code));
            if (!match || isFull) return;
            const rows = event.currentTarget.form!;
            // Renders at once, so that the search is cleared and the longer list is in the page
            // before the row is looked up and scrolled to.
            flushSync(() => {
              tick(match.code);
              setTyped('');
            });
            rows.querySelector(`[data-code="${match.code}"]`)?.scrollIntoView({ block: 'nearest' });
          }}
        />
        {shown.map((act) => {
          const isTicked = ticked.includes(act.code);
          return (
            <Checkbox
              key={act.code}
              data-code={act.code}
              label={<CodeLine {...act} />}
              checked={isTicked}
              disabled={isFull && !isTicked}
              onChange={() => tick(act.code)}
            />
          );
        })}
        {listed.length > 0 && !shown.length && (
          <Text c="dimmed">{t('soinsInfirmiersModal.noActes', 'Aucun acte trouvé.')}</Text>
        )}
      </Stack>
    </Form>
  );
}

/*
 * Edits the lab tests of a request: a list of removable lines and a search field that adds one
 * from the official list. AnalysisLines draws both and holds neither the tests nor the typed text;
 * AnalysisLinesField keeps the text in its own state, AnalysesComposer keeps both in the patient's
 * composer. In NewAnalysisCombobox the text goes through the fuzzy search to options, and Enter, a
 * click or leaving the field can pass one to add, which reports it upward and clears the text.
 */
import { CloseButton, Combobox, Text, useCombobox } from '@mantine/core';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import type { AnalysisBlock } from '#shared/prescriptions/prescription.ts';
import { shortNamesOf } from '#shared/reference/analysis-names.ts';
import type { Analysis } from '#shared/reference/entries.ts';
import { searchWords } from '#shared/text.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { closesOnLeaving } from '../../ui/forms/search-select.tsx';
import { meantOption } from '../../ui/forms/typed-choice.ts';
import { useHoldBack } from '../../ui/pages/hold-back.ts';
import { useComposer } from '../composer/store.ts';
import classes from './lines.module.css';
import { useSearchThresholds } from './use-search.ts';

interface Props {
  analyses: readonly AnalysisBlock[];
  /**
   * Gets the whole new list, not the change.
   */
  onChange(analyses: readonly AnalysisBlock[]): void;
}

/** What stands in the field that adds an analysis. */
interface Typing {
  typed: string;
  onType(typed: string): void;
}

/** The tests of a lab request, then the field that adds one. */
function AnalysisLines({ analyses, onChange, ...typing }: Props & Typing) {
  const { t } = useTranslation();
  const official = useAnswer('get-cns-codes-official-analyses', {});
  const box = useRef<HTMLDivElement>(null);
  // Another line can push the field below the visible part, so the box scrolls to its end whenever
  // the count changes.
  useEffect(() => {
    box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [analyses.length]);
  // The pressed button goes away with its line, so the focus moves to the search field instead of
  // being lost. toSpliced makes a copy, as the list is readonly.
  const remove = (index: number) => {
    onChange(analyses.toSpliced(index, 1));
    box.current?.querySelector('input')?.focus();
  };
  return (
    <div ref={box} className={classes.lines}>
      {official.error && (
        <ReadFailure part={t('analysis.list', 'la liste des analyses')} retry={official.refetch} />
      )}
      {analyses.map(({ cnsCodeId, desc }, index) => (
        <div key={index} className={classes.line}>
          <Text c={cnsCodeId ? undefined : 'var(--mantine-color-error)'}>
            {cnsCodeId
              ? desc
              : t('analysis.unknown', '{{desc}} : absente de la liste, ne sera pas prescrite', { desc })}
          </Text>
          <CloseButton
            size="sm"
            style={{ visibility: 'visible' }}
            aria-label={t('analysis.remove', 'Retirer {{desc}}', { desc })}
            onClick={() => remove(index)}
          />
        </div>
      ))}
      <NewAnalysisCombobox
        {...typing}
        official={official.data}
        onAdd={({ id, ...analysis }) =>
          analyses.some(({ cnsCodeId }) => cnsCodeId === id) ||
          onChange([...analyses, { cnsCodeId: id, ...analysis }])
        }
      />
    </div>
  );
}

/** The same as a field of a form. */
export function AnalysisLinesField(props: Props) {
  // Lives only as long as this component, so unfinished text is gone once the field is unmounted.
  const [typed, setTyped] = useState('');
  return (
    <div className={classes.framed}>
      <AnalysisLines {...props} typed={typed} onType={setTyped} />
    </div>
  );
}

export function AnalysesComposer({ patientId }: { patientId: number }) {
  const composer = useComposer(patientId);
  const analyses = useSlice(composer, (state) => state.analyses);
  const newAnalysis = useSlice(composer, (state) => state.newAnalysis);
  return (
    <AnalysisLines
      analyses={analyses}
      onChange={(changed) => composer.set({ analyses: changed })}
      typed={newAnalysis}
      onType={(typed) => composer.set({ newAnalysis: typed })}
    />
  );
}

/**
 * Only an analysis of the list can be added: the form prints its code. Enter takes the highlighted one, the first that is
 * surely meant. Leaving the field takes it if no other one may be meant, except after Escape. Any other text stays in red,
 * and holds back a form around it.
 */
function NewAnalysisCombobox({
  official,
  typed,
  onType,
  onAdd,
}: Typing & {
  official?: readonly Analysis[];
  onAdd(analysis: Analysis): unknown;
}) {
  const { t } = useTranslation();
  const threshold = useSearchThresholds().analyses;
  // Built again only when the list changes, since typing just changes the query; until the list
  // arrives it searches an empty array.
  const search = useMemo(
    () =>
      fuzzySearch(official ?? [], ({ desc, label }) => `${desc} ${shortNamesOf(label)}`, {
        kind: 'analysis',
      }),
    [official],
  );
  const { items: options, sure } = useMemo(() => search(typed, threshold), [search, typed, threshold]);
  // Only the sure options, at the front of the list, are candidates: with sure at 2 of 10, those
  // at 0 and 1. The callback tells whether the text names one of them by its code or label.
  const { option: meant, problem } = meantOption(
    typed,
    options.slice(0, sure),
    ({ code, label }) => isNamed(code, typed) || isNamed(label, typed),
  );
  // Set by Escape and cleared by the next change of the text. While it is true, leaving the field
  // takes nothing unless the arrow keys chose it.
  const [isDropped, setDropped] = useState(false);
  const list = useCombobox();
  const hasText = typed.trim() !== '';
  // Text that is already there when the field appears is marked at once, as if the field had been
  // left.
  const [isLeft, setLeft] = useState(hasText);
  const isOpen = list.dropdownOpened && hasText;
  const field = useRef<HTMLInputElement>(null);
  useHoldBack(field, hasText);
  // A new search gives new options, so the old highlight could point at another analysis; it is
  // set again or removed here.
  useEffect(() => {
    if (isOpen && sure && !isDropped) list.selectFirstOption();
    else list.resetSelectedOption();
  }, [options, isOpen]);

  function add(analysis: Analysis | undefined) {
    if (!analysis) return;
    // The parent skips an analysis that is already in the list, but the text is cleared all the
    // same.
    onAdd(analysis);
    onType('');
    list.closeDropdown();
  }
  function leave() {
    // With a sure first option highlighted by itself the index is 0, and 0 > 0 is false, so meant
    // decides; one press of the down arrow makes it 1, and options[1] is taken. After Escape the
    // bound is -1, so even index 0 counts as chosen.
    const index = list.getSelectedOptionIndex();
    // Only the arrow keys highlight another one than the first that is meant.
    const isByArrow = index > (sure && !isDropped ? 0 : -1);
    const match = isByArrow ? options[index] : isDropped ? undefined : meant;
    list.closeDropdown();
    // Who switches to another window comes back to the field.
    if (document.activeElement === field.current) return;
    // The match is fixed at this moment, so a render before the mouse is released can't change
    // what is taken.
    const finish = () => (match ? add(match) : setLeft(true));
    // A new line may move the button that is being pressed, which then would get no click.
    if (document.documentElement.matches(':active'))
      window.addEventListener('mouseup', finish, { capture: true, once: true });
    else finish();
  }

  const label = t('analysis.analysis', 'Ajouter une analyse');
  return (
    <div className={classes.line}>
      <Combobox
        store={list}
        position="bottom-start"
        width="min(36rem, 90vw)"
        shadow="md"
        keepMounted={false}
        preventPositionChangeWhenVisible={false}
        {...closesOnLeaving}
        onOptionSubmit={(index) => add(options[Number(index)])}
      >
        <Combobox.Target withExpandedAttribute>
          <input
            ref={field}
            className={classes.name}
            aria-label={label}
            placeholder={label}
            data-composer-focus
            data-mantine-stop-propagation={isOpen || undefined}
            aria-invalid={(isLeft && hasText) || undefined}
            value={typed}
            onChange={({ currentTarget }) => {
              onType(currentTarget.value);
              setDropped(false);
              list.openDropdown();
            }}
            onFocus={() => {
              setLeft(false);
              if (hasText) list.openDropdown();
            }}
            onKeyDown={(event) => {
              if (event.key === 'Escape') setDropped(true);
              // Enter in an empty field passes through, so a form around it can still submit.
              if (event.key !== 'Enter' || !typed) return;
              // It must not submit a form around it. Enter can also be quicker than the list's first highlight.
              event.preventDefault();
              // A highlighted option is submitted by the Combobox itself; adding it here as well
              // would do it twice.
              if (list.getSelectedOptionIndex() < 0 && sure) add(options[0]);
            }}
            onBlur={leave}
          />
        </Combobox.Target>
        <Combobox.Dropdown hidden={!isOpen}>
          <Combobox.Options mah="16rem" style={{ overflowY: 'auto' }}>
            {options.map(({ id, desc }, index) => (
              <Combobox.Option key={id} value={String(index)}>
                {desc}
              </Combobox.Option>
            ))}
            {!options.length && (
              <Combobox.Empty>
                {official ? t('ui.noneFound', 'Aucun résultat') : t('ui.loading', 'Chargement')}
              </Combobox.Empty>
            )}
          </Combobox.Options>
        </Combobox.Dropdown>
      </Combobox>
      {isLeft && hasText && (
        <Text size="xs" c="var(--mantine-color-error)" style={{ gridColumn: '1 / -1' }}>
          {problem ? t(problem.key, problem.french) : t('ui.notTaken', 'Choisissez dans la liste')}
        </Text>
      )}
    </div>
  );
}

/** "Vit d" names vitamin D, although it also begins "vitesse de sédimentation". */
function isNamed(name: string, typed: string): boolean {
  // The last word must be complete, while those before it may be cut short: 'vit d' fits 'vitamine
  // d' word by word, but 'vit' alone doesn't fit 'vitamine'. The equal count is tested first, so
  // typedWords[index] exists for each word below.
  const words = searchWords(name);
  const typedWords = searchWords(typed);
  return (
    words.length === typedWords.length &&
    words.at(-1) === typedWords.at(-1) &&
    words.every((word, index) => word.startsWith(typedWords[index]!))
  );
}

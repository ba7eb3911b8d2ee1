import { CloseButton, Combobox, Text, useCombobox } from '@mantine/core';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import type { AnalysisBlock } from '#shared/prescriptions/prescription.ts';
import { shortNamesOf } from '#shared/reference/analysis-names.ts';
import type { Analysis } from '#shared/reference/entries.ts';
import { useSlice } from '../../data/observable.ts';
import { useAnswer } from '../../data/operations.ts';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { useComposer } from '../composer/store.ts';
import classes from './lines.module.css';
import { useSearchThresholds } from './use-search.ts';

interface Props {
  analyses: readonly AnalysisBlock[];
  onChange(analyses: readonly AnalysisBlock[]): void;
}

/** The tests of a lab request, then the field that adds one. */
export function AnalysisLines({ analyses, onChange }: Props) {
  const { t } = useTranslation();
  const official = useAnswer('get-cns-codes-official-analyses', {});
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [analyses.length]);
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
export const AnalysisLinesField = (props: Props) => (
  <div className={classes.framed}>
    <AnalysisLines {...props} />
  </div>
);

export function AnalysesComposer({ patientId }: { patientId: number }) {
  const composer = useComposer(patientId);
  const analyses = useSlice(composer, (state) => state.analyses);
  return <AnalysisLines analyses={analyses} onChange={(changed) => composer.set({ analyses: changed })} />;
}

/** Only an analysis of the list can be added: the form prints its code. Enter takes the highlighted one, which is surely the typed one. */
function NewAnalysisCombobox({
  official,
  onAdd,
}: {
  official?: readonly Analysis[];
  onAdd(analysis: Analysis): unknown;
}) {
  const { t } = useTranslation();
  const threshold = useSearchThresholds().analyses;
  const search = useMemo(
    () =>
      fuzzySearch(official ?? [], ({ desc, label }) => `${desc} ${shortNamesOf(label)}`, {
        kind: 'analysis',
      }),
    [official],
  );
  const [typed, setTyped] = useState('');
  const { items: options, isSure } = useMemo(() => search(typed, threshold), [search, typed, threshold]);
  const list = useCombobox();
  const isOpen = list.dropdownOpened && typed.trim() !== '';
  useEffect(() => {
    if (isOpen && isSure) list.selectFirstOption();
    else list.resetSelectedOption();
  }, [options, isOpen]);

  function add(analysis: Analysis | undefined) {
    if (!analysis) return;
    onAdd(analysis);
    setTyped('');
    list.closeDropdown();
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
        onOptionSubmit={(index) => add(options[Number(index)])}
      >
        <Combobox.Target withExpandedAttribute>
          <input
            className={classes.name}
            aria-label={label}
            placeholder={label}
            data-composer-focus
            data-mantine-stop-propagation={isOpen || undefined}
            value={typed}
            onChange={({ currentTarget }) => {
              setTyped(currentTarget.value);
              list.openDropdown();
            }}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || !typed) return;
              // It must not submit a form around it. Enter can also be quicker than the list's first highlight.
              event.preventDefault();
              if (list.getSelectedOptionIndex() < 0 && isSure) add(options[0]);
            }}
            onBlur={() => list.closeDropdown()}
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
    </div>
  );
}

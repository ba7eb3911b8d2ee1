import { useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useRequest } from '../../data/operations.ts';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import type { EditedBlock } from '../composer/store.ts';
import classes from './lines.module.css';
import { MedicationLine } from './medication-line.tsx';
import { useDrugSearch } from './use-search.ts';

export interface LinesProps {
  blocks: readonly EditedBlock[];
  onChange(blocks: readonly EditedBlock[]): void;
}

/** The medicine lines of the composer, the edit dialog, templates and chronic lists, then the line being typed. */
export function MedicationLines({ blocks, onChange }: LinesProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const { search, error, retry } = useDrugSearch();
  const box = useRef<HTMLDivElement>(null);
  const added = blocks.filter(({ tmp }) => !tmp);
  const typed = blocks.find(({ tmp }) => tmp) ?? {};
  const latest = useRef({ blocks, onChange });
  latest.current = { blocks, onChange };
  const suggested = useRef('');

  useEffect(() => {
    if (blocks.length) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [blocks.length]);

  const typedField = (selector: string) =>
    box.current?.lastElementChild?.querySelector<HTMLInputElement>(selector);
  const put = (lines: readonly EditedBlock[], line: EditedBlock) =>
    onChange(line.line1 || line.line2 ? [...lines, { ...line, tmp: true }] : lines);

  /** A quick hand may have added the line by the time the answer comes. Typed instructions are never replaced. */
  async function suggest(medicationId: number) {
    const { instructions } = await request('get-suggested-instruction', { id: medicationId });
    const { blocks, onChange } = latest.current;
    const index = blocks.findLastIndex((block) => block.medicationId === medicationId);
    const block = blocks[index];
    if (!box.current || !block || block.line2 || !instructions) return;
    suggested.current = instructions;
    flushSync(() => onChange(blocks.with(index, { ...block, line2: instructions })));
    const field = typedField('textarea');
    if (block.tmp && field === document.activeElement) field?.select();
  }

  function changeTyped(line: EditedBlock) {
    const isOtherMedicine = (line.medicationId ?? null) !== (typed.medicationId ?? null);
    // One medicine's suggestion must not stay under another's name.
    put(added, isOtherMedicine && line.line2 === suggested.current ? { ...line, line2: '' } : line);
    if (isOtherMedicine && line.medicationId) suggest(line.medicationId).catch(console.error);
  }

  function addTyped() {
    const { tmp: _, ...line } = typed as EditedBlock;
    if (line.line1?.trim()) onChange([...added, line]);
    typedField('input')?.focus();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the empty area only passes a click on to the last field
    <div
      ref={box}
      className={classes.lines}
      onMouseDown={(event) => {
        if (
          event.target !== event.currentTarget ||
          event.nativeEvent.offsetX >= event.currentTarget.clientWidth
        )
          return;
        event.preventDefault();
        typedField(typed.medicationId ? 'textarea' : 'input')?.focus();
      }}
    >
      {error && (
        <ReadFailure part={t('medicationLines.drugList', 'la liste des médicaments')} retry={retry} />
      )}
      {added.map((block, index) => (
        <MedicationLine
          key={index}
          {...{ block, search }}
          onChange={(line) => put(added.with(index, line), typed)}
          onDone={() => typedField('input')?.focus()}
          onRemove={() => {
            put(added.toSpliced(index, 1), typed);
            typedField('input')?.focus();
          }}
        />
      ))}
      <MedicationLine block={typed} search={search} onChange={changeTyped} onDone={addTyped} />
    </div>
  );
}

/** The same as a field of a form. */
export const MedicationLinesField = (props: LinesProps) => (
  <div className={classes.framed}>
    <MedicationLines {...props} />
  </div>
);

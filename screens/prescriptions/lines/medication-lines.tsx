import { useWindowEvent } from '@mantine/hooks';
import { useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useRequest } from '../../data/operations.ts';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { isTypedComplete, withTypedAdded } from '../composer/selection.ts';
import type { EditedBlock } from '../composer/store.ts';
import { type KeyedLines, keyed } from './line-keys.ts';
import classes from './lines.module.css';
import { MedicationLine } from './medication-line.tsx';
import { hasTypedDose } from './renamed.ts';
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
  const drawn = useRef<KeyedLines>({ lines: [], keys: [] });
  drawn.current = keyed(added, drawn.current);
  const latest = useRef({ blocks, onChange });
  latest.current = { blocks, onChange };
  const isTabbing = useRef(false);
  useWindowEvent(
    'keydown',
    ({ key }) => {
      isTabbing.current = key === 'Tab';
      // The focus moves as soon as all listeners have run.
      setTimeout(() => {
        isTabbing.current = false;
      });
    },
    true,
  );

  useEffect(() => {
    if (blocks.length) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [blocks.length, added.length]);

  const put = (lines: readonly EditedBlock[], line: EditedBlock) =>
    onChange(line.line1 || line.line2 || line.former ? [...lines, { ...line, tmp: true }] : lines);

  /** A line may have moved by the time the answer comes. Typed instructions are never replaced. */
  async function propose(medicationId: number, place: number) {
    const { instructions } = await request('get-suggested-instruction', { id: medicationId });
    // An open print step has no more use for it: it would stay in the composer once the line is printed.
    if (!box.current || box.current.closest('[data-printing]')) return;
    const { blocks, onChange } = latest.current;
    const isIt = (block: EditedBlock | undefined) => block?.medicationId === medicationId;
    const index = isIt(blocks[place]) ? place : blocks.findLastIndex(isIt);
    const block = blocks[index];
    if (!block || !instructions || !takesProposal(block)) return;
    flushSync(() => onChange(blocks.with(index, { ...block, line2: instructions, isProposed: true })));
  }

  function change(place: number, line: EditedBlock) {
    const isTyped = place === added.length;
    const before = isTyped ? typed : added[place];
    put(isTyped ? added : added.with(place, line), isTyped ? line : typed);
    if (line.medicationId && line.medicationId !== before?.medicationId && takesProposal(line))
      propose(line.medicationId, place).catch(console.error);
  }

  /** Finishes the line being typed if it is complete, as F8 does, and goes to the next one, or to what this one lacks. */
  function goOn() {
    const { blocks, onChange } = latest.current;
    if (blocks.some(isTypedComplete)) flushSync(() => onChange(withTypedAdded(blocks)));
    box.current?.querySelector<HTMLElement>('[data-composer-focus]')?.focus();
  }

  function addTyped() {
    if (typed.line1?.trim()) flushSync(() => onChange(withTypedAdded(blocks)));
    goOn();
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
        goOn();
      }}
      // A text area doesn't select its text by itself.
      onFocus={({ target }: { target: Element }) => {
        if (isTabbing.current && target.matches(`.${classes.name}`)) (target as HTMLTextAreaElement).select();
      }}
    >
      {error && (
        <ReadFailure part={t('medicationLines.drugList', 'la liste des médicaments')} retry={retry} />
      )}
      {added.map((block, index) => (
        <MedicationLine
          key={drawn.current.keys[index]}
          {...{ block, search }}
          onChange={(line) => change(index, line)}
          onDone={goOn}
          onRemove={() => {
            flushSync(() => put(added.toSpliced(index, 1), typed));
            goOn();
          }}
        />
      ))}
      <MedicationLine
        block={typed}
        search={search}
        onChange={(line) => change(added.length, line)}
        onDone={addTyped}
      />
    </div>
  );
}

/** Who has typed instructions for the medicine before would take proposed ones for his own. */
const takesProposal = ({ line2, former }: EditedBlock): boolean =>
  !line2 && !(former && hasTypedDose(former));

/** The same as a field of a form. */
export const MedicationLinesField = (props: LinesProps) => (
  <div className={classes.framed}>
    <MedicationLines {...props} />
  </div>
);

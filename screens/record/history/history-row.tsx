/*
 * Draws one history row the same way for every kind: the kind supplies `lines`, `Tick` and
 * `Attachment` through the item, and this code lays them out. The lines pass through up to three
 * steps: hidden ones are dropped, a long letter may be cut to its preview, and a snippet is added
 * when a search matched only hidden text. Searching also switches the preview off. Which rows are
 * expanded is kept outside the component, so the state survives when the virtual list unmounts a
 * row.
 */
import { Anchor } from '@mantine/core';
import { memo, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { letterPreviewLines } from '#shared/letters/preview.ts';
import { colon } from '../../data/text.ts';
import { Slots } from '../../shell/extensions.tsx';
import { documentNotes } from '../extension-points.ts';
import classes from './history.module.css';
import { dayOf } from './history-items.ts';
import type { HistoryItem, HistoryLine, RowHost } from './history-kind.ts';
import { HistoryRowMenu } from './row-menu.tsx';
import { hiddenMatchSnippet, matchRanges } from './search.ts';

interface Props {
  item: HistoryItem;
  host: RowHost;
  /** The searched words, which are highlighted. */
  words: readonly string[];
  isTabStop: boolean;
  setDay(day: string): void;
}

/** A row that scrolls out of view is dropped, and must come back as it was. */
const expanded = new Set<string>();

/** The one frame of all kinds of row: date, origin, marks and menu, then the kind's lines. */
export const HistoryRow = memo(function HistoryRow({ item, host, words, isTabStop, setDay }: Props) {
  // Empty when the item has no readable date. The row then shows a dash, and the menu gets no
  // filter by day.
  const day = dayOf(item);
  const snippet = words.length ? hiddenMatchSnippet(item, words) : null;
  const { t } = useTranslation();
  // The set of expanded rows is shared by all patients, while an item's key is unique only within
  // one patient's history, so the patient's id is part of the entry.
  const id = `${host.patientId} ${item.key}`;
  // The set is read as the initial state only, at mount. A row must therefore be remounted for
  // another item, which the list ensures by using the item's key.
  const [isExpanded, setExpanded] = useState(expanded.has(id));
  function toggle() {
    // The set and the state change together: the state redraws this row now, the set restores it
    // after a remount.
    expanded[isExpanded ? 'delete' : 'add'](id);
    setExpanded(!isExpanded);
  }
  const all = item.lines().filter(({ isHidden }) => !isHidden);
  const preview = words.length ? null : letterPreviewLines(all, item.previewChars);
  const shown = (!isExpanded && preview) || all;
  // The snippet must stay last: a line gets a check box only if its index is below `shown.length`,
  // and that index has to mean the kind's own line.
  const lines: HistoryLine[] = snippet ? [...shown, snippet] : shown;
  const { Tick, Attachment } = item.rows;
  const writer = item.author ?? item.origin;
  const tick = { item, host, tabIndex: isTabStop ? 0 : -1 };
  return (
    <>
      <div className={classes.head}>
        {Tick && <Tick {...tick} />}
        <time dateTime={day}>{printedDay(day) || '—'}</time>
        {item.title && <span className={classes.title}>{highlighted(item.title, words)}</span>}
        {writer && <span className={classes.origin}>{highlighted(writer.doctorName, words)}</span>}
        {item.marks?.map((mark) => (
          <span key={mark} className={classes.mark}>
            ({highlighted(mark, words)})
          </span>
        ))}
      </div>
      <HistoryRowMenu
        {...{ item, host, isTabStop }}
        name={joined(' · ', printedDay(day), item.title)}
        filterByDay={day ? () => setDay(day) : undefined}
      />
      {lines.map(({ label, text, detail }, index) => (
        <div key={index} className={classes.line}>
          {Tick && index < shown.length && <Tick {...tick} line={index} />}
          <p>
            {label && (
              <b>
                {highlighted(label, words)}
                {colon()}{' '}
              </b>
            )}
            {highlighted(text, words)}
            {detail && <small>{highlighted(detail, words)}</small>}
          </p>
        </div>
      ))}
      {preview && (
        <div className={classes.line}>
          <Anchor
            component="button"
            type="button"
            size="xs"
            tabIndex={tick.tabIndex}
            aria-expanded={isExpanded}
            onClick={toggle}
          >
            {isExpanded ? t('historyRow.showLess', 'Réduire') : t('historyRow.showMore', 'Lire la suite')}
          </Anchor>
        </div>
      )}
      {Attachment && <Attachment {...{ item, host }} />}
      {item.document && !item.origin && (
        <Slots point={documentNotes} props={{ patientId: host.patientId, document: item.document }} />
      )}
    </>
  );
});

/**
 * Relies on `matchRanges` giving ordered ranges that don't overlap. For "toux sèche" with the
 * words "seche" and "ux" the ranges are [2, 4] and [5, 10], which gives "to", marked "ux", " ",
 * marked "sèche" and an empty rest.
 */
function highlighted(text: string, words: readonly string[]): ReactNode {
  if (!words.length) return text;
  const ranges = matchRanges(text, words);
  return [
    ...ranges.flatMap(([start, end], index) => [
      text.slice(ranges[index - 1]?.[1] ?? 0, start),
      <mark key={start}>{text.slice(start, end)}</mark>,
    ]),
    text.slice(ranges.at(-1)?.[1] ?? 0),
  ];
}

/*
 * Displays an agreement, measures how much of it was read, and shows the boxes to tick. The reader
 * reports scroll positions to `onProgress`, and the hook turns them into a percentage, a read flag
 * and evidence for the signature. The boxes take that flag to unlock those that require reading
 * first.
 */
import { Checkbox, Divider } from '@mantine/core';
import { Fragment, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { agreementHtmlToBasicHtml, sanitizeAgreementHtml } from '#shared/agreements/agreement-html.ts';
import {
  type AgreementCheckbox,
  type Checked,
  MIN_SCROLL_PERCENTAGE,
} from '#shared/agreements/agreements.ts';
import classes from './reader.module.css';

/** How far and for how long a document was read. Key its owner by the document, so that it starts again. */
export function useReading() {
  const [percentage, setPercentage] = useState(0);
  // A mutable object, kept for the component's life. Counting scroll events in it causes no extra
  // render.
  const [counts] = useState(() => ({ openedAt: Date.now(), scrollEvents: 0 }));
  // Keeps its identity between renders, because the reader's resize effect depends on it and would
  // otherwise rebuild its observer each time.
  const onProgress = useCallback(
    (reached: number, isScroll: boolean) => {
      if (isScroll) counts.scrollEvents++;
      // Keeps the furthest point: after 80%, scrolling back to 20% still counts as 80.
      setPercentage((before) => Math.max(before, reached));
    },
    [counts],
  );
  return {
    percentage,
    isRead: percentage >= MIN_SCROLL_PERCENTAGE,
    onProgress,
    // A function, so the time is taken when it is called: 95.7 seconds become 95. The lower bound
    // of 0 covers a clock that was set back.
    evidence: () => ({
      readingTimeSeconds: Math.max(0, Math.floor((Date.now() - counts.openedAt) / 1000)),
      scrollPercentage: percentage,
      scrollEventsCount: counts.scrollEvents,
    }),
  };
}

/** An agreement in a scrolling frame. A shadow root keeps its styles and the page's apart. */
export function AgreementReader({
  html,
  onProgress,
  takesFocus,
}: {
  html: string;
  /** Focuses the text when it becomes true. */
  takesFocus?: boolean;
  onProgress?(percentage: number, isScroll: boolean): void;
}) {
  const { t } = useTranslation();
  const frame = useRef<HTMLElement>(null);
  const host = useRef<HTMLDivElement>(null);
  // Replacing the text before the browser paints, then restoring the scroll position, avoids a
  // visible jump. A shadow root can be attached only once per element, so a later text reuses the
  // existing one.
  useLayoutEffect(() => {
    const { scrollTop } = frame.current!;
    (host.current!.shadowRoot ?? host.current!.attachShadow({ mode: 'open' })).innerHTML =
      sanitizeAgreementHtml(html);
    frame.current!.scrollTop = scrollTop;
  }, [html]);
  useEffect(() => {
    if (takesFocus) frame.current!.focus();
  }, [takesFocus]);
  // A text that fits without scrolling counts as read.
  useEffect(() => {
    const box = frame.current!;
    // Both elements are observed because either can change the outcome: the frame with the window,
    // the host with its text. A height of 0 means the frame isn't laid out yet and must not count
    // as read. The extra pixel absorbs rounding.
    const observer = new ResizeObserver(() => {
      if (box.clientHeight > 0 && box.scrollHeight <= box.clientHeight + 1) onProgress?.(100, false);
    });
    observer.observe(box);
    observer.observe(host.current!);
    return () => observer.disconnect();
  }, [onProgress]);

  return (
    <section
      ref={frame}
      className={classes.document}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
      tabIndex={0}
      data-autofocus
      aria-label={t('agreements.text', 'Texte du document')}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        // With 2000 px of content in a 500 px frame the range is 1500, so a `scrollTop` of 750
        // gives 50%. A range of 0 gives 100 instead of a division by zero.
        const range = scrollHeight - clientHeight;
        onProgress?.(range > 0 ? Math.min(100, Math.round((scrollTop / range) * 100)) : 100, true);
      }}
    >
      <div ref={host} lang="fr" />
    </section>
  );
}

export function ConfirmationBoxes({
  checkboxes,
  checked,
  onChange,
  isRead,
  disabled,
}: {
  checkboxes: readonly AgreementCheckbox[];
  checked: Checked;
  onChange(checked: Checked): void;
  isRead: boolean;
  disabled?: boolean;
}) {
  // A divider appears where the section differs from the previous box's, so boxes of one section
  // must be adjacent. A box stays disabled until its reading condition is met and the box it
  // depends on is ticked.
  return checkboxes.map(({ id, label, section, enableAfterScroll, dependsOn }, index) => (
    <Fragment key={id}>
      {section && section !== checkboxes[index - 1]?.section && (
        <Divider label={section} labelPosition="left" />
      )}
      <Checkbox
        label={<span lang="fr" dangerouslySetInnerHTML={{ __html: agreementHtmlToBasicHtml(label) }} />}
        checked={checked[id] ?? false}
        disabled={disabled || (enableAfterScroll && !isRead) || (!!dependsOn && !checked[dependsOn])}
        onChange={({ currentTarget }) => onChange({ ...checked, [id]: currentTarget.checked })}
      />
    </Fragment>
  ));
}

/*
 * Shows the transcript of a conversation and keeps its end in view. Settled segments are merged
 * with the words still being recognised, and each row prints the settled part normally and the
 * rest in a separate style. Scrolling up stops the following; scrolling back to the end or
 * pressing the button resumes it.
 */
import { Button, Text } from '@mantine/core';
import { IconArrowDown } from '@tabler/icons-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../engine/dictation.ts';
import { speakerNumber, withPartial } from '../engine/transcript.ts';
import classes from './dictation-column.module.css';

/** So many pixels above its end, the view still follows what is said. */
const NEAR_END = 24;

/** What was understood, with the speakers told apart. It follows the newest words until it is scrolled. */
export function DictationTranscriptView({ conversation }: { conversation: Conversation }) {
  const { t } = useTranslation();
  const { segments, partial, diarization, status } = conversation;
  const view = useRef<HTMLDivElement>(null);
  // The scroll handler keeps this up to date. With 1000 pixels of content in a 300 pixel view, a
  // scrollTop of 680 leaves 20 and still follows; 670 leaves 30 and stops.
  const [isFollowing, setFollowing] = useState(true);
  // Has no dependency list on purpose: any render may have added words. As a layout effect it
  // scrolls before the browser paints, so the new words don't flash below the edge. The button
  // only sets the state, and this effect does the scrolling.
  useLayoutEffect(() => {
    if (isFollowing) view.current?.scrollTo({ top: view.current.scrollHeight });
  });
  // Rows and segments share their index. The part of a row's text beyond its segment's length is
  // the unsettled one; a row without a segment is unsettled as a whole.
  const rows = withPartial(segments, partial);
  return (
    <div className={classes.transcript}>
      <div
        ref={view}
        className={classes.rows}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
          setFollowing(scrollHeight - scrollTop - clientHeight < NEAR_END)
        }
      >
        {rows.length === 0 && ['recording', 'connecting'].includes(status) && (
          <Text c="dimmed">{t('aiDictation.column.listening', 'Parlez, on vous écoute…')}</Text>
        )}
        {rows.map((row, index) => {
          // A label appears only where the speaker changes. The first row is compared with
          // undefined, and gets no data-turn, as no turn comes before it. Six voice styles repeat,
          // so speaker 7 looks like speaker 1.
          const isTurn = diarization && row.speaker !== rows[index - 1]?.speaker;
          return (
            <div
              key={index}
              data-turn={(isTurn && index > 0) || undefined}
              data-voice={diarization ? ((speakerNumber(row) - 1) % 6) + 1 : undefined}
            >
              {isTurn && (
                <small>{t('aiDictation.column.voice', 'Voix {{n}}', { n: speakerNumber(row) })}</small>
              )}
              {segments[index]?.text}
              <span className={classes.partial}>{row.text.slice(segments[index]?.text.length ?? 0)}</span>
            </div>
          );
        })}
      </div>
      {!isFollowing && (
        <Button
          className={classes.latest}
          variant="default"
          size="compact-xs"
          leftSection={<IconArrowDown size={14} />}
          onClick={() => setFollowing(true)}
        >
          {t('aiDictation.column.latest', 'Derniers mots')}
        </Button>
      )}
    </div>
  );
}

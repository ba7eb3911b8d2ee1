/*
 * Fetches the full record of one logged call and lays it out for reading, from its key figures
 * down to the raw JSON. The dialog asks for the record by day and id, then hands the answer to the
 * details view, which adds a section for each part the record holds. Titles, figures and bodies go
 * through the shared formatters, so they read as they do in the log's table. Nothing here changes
 * the log; the data flows one way, from the fetched entry into the text boxes.
 */
import { Code, Group, Stack, Text, Title } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { AiLogEntry, AiLogSummary } from '#shared/ai/usage-log.ts';
import { localDay } from '#shared/dates.ts';
import { Refusal } from '../../data/bridge.ts';
import { useAnswer } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { CopyEntry } from './copy-entry.tsx';
import { formatsOf, modelText, placeText, prettyText, statusText } from './format.ts';

/** One call with all its texts. */
export function DictationLogEntryDialog({
  summary,
  day,
  onClose,
}: {
  summary: AiLogSummary;
  /**
   * Stands in for the entry's own day when `at` can't be read as a date.
   */
  day: string;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const at = new Date(summary.at);
  // An unreadable date gives NaN here. Without this check the title would show an invalid time,
  // and the request would ask for a day worked out from it.
  const isTime = !Number.isNaN(at.getTime());
  const entry = useAnswer('ai-dictation/log-entry', { day: isTime ? localDay(at) : day, id: summary.id });
  // Parts that are false, empty or undefined are filtered out before joining, so a call without a
  // patient leaves no stray separator.
  const title = [isTime && at.toLocaleTimeString('fr'), placeText(t, summary), summary.patient?.name];
  // A record that is gone is an expected outcome and gets a plain sentence. Other errors stay with
  // `Answered`, which receives the whole request state.
  const isMissing = entry.error instanceof Refusal && entry.error.code === 'not_found';
  return (
    <Dialog size="sheet" title={title.filter(Boolean).join(' · ')} onClose={onClose}>
      {isMissing ? (
        <Empty>{t('aiDictation.log.detail.notFound', 'Ces textes ne sont plus dans le journal.')}</Empty>
      ) : (
        <Answered by={entry}>{(found) => <EntryDetails {...found} />}</Answered>
      )}
    </Dialog>
  );
}

/**
 * A call with `sent` shows what went out and what came back, including what was written to the
 * record, even when no answer is there. A call without `sent` gets the received section only if it
 * has an answer. The two conditions exclude each other, so the answer is never shown twice.
 */
function EntryDetails(entry: AiLogEntry) {
  const { t } = useTranslation();
  // `reads` may be absent from an entry, and the empty default lets the sent section map over it
  // without a check.
  const { error, sent, reads = [], session, answer, applied, rounds } = entry;
  return (
    <Stack>
      <Facts {...entry} />
      {error && (
        <Section title={t('aiDictation.log.detail.error', 'Ce qui n’a pas fonctionné')}>
          <Box>{error}</Box>
        </Section>
      )}
      {sent && (
        <Section title={t('aiDictation.log.detail.sent', 'Envoyé')}>
          <Box title={t('aiDictation.settings.instructionGeneral', 'Pour tout ce qui est rempli')}>
            {sent.instructions.general}
          </Box>
          <Box title={t('aiDictation.log.detail.place', 'Consigne de la case')}>
            {sent.instructions.place}
          </Box>
          <Box title={t('aiDictation.log.detail.transcript', 'Ce qui a été dit')}>{sent.transcript}</Box>
          <Box title={t('aiDictation.log.detail.block', 'Contenu de la case')}>{sent.block}</Box>
          {reads.map(({ name, args, result, isError }, index) => (
            <Box
              key={index}
              title={`${name} ${JSON.stringify(args)}${isError ? ` — ${t('aiDictation.log.status.error', 'Échec')}` : ''}`}
            >
              {prettyText(result)}
            </Box>
          ))}
        </Section>
      )}
      {session && <SpeechSession {...session} />}
      {sent && (
        <Section title={t('aiDictation.log.detail.received', 'Reçu')}>
          {answer !== undefined && <Box>{prettyText(answer)}</Box>}
          <Box title={t('aiDictation.log.detail.applied', 'Écrit dans le dossier')}>
            {appliedText(applied) ??
              t('aiDictation.log.detail.notApplied', 'Rien n’a été écrit dans le dossier.')}
          </Box>
        </Section>
      )}
      {!sent && answer !== undefined && (
        <Section title={t('aiDictation.log.detail.received', 'Reçu')}>
          <Box>{prettyText(answer)}</Box>
        </Section>
      )}
      {rounds.length > 0 && <Rounds rounds={rounds} />}
      <Section
        title={t('aiDictation.log.detail.raw', 'Tout l’enregistrement')}
        action={<CopyEntry text={JSON.stringify(entry, null, 2)} />}
      >
        <Box>{JSON.stringify(entry, null, 2)}</Box>
      </Section>
    </Stack>
  );
}

/** Null if nothing was written. */
function appliedText(applied: AiLogEntry['applied']): string | null {
  // The caller replaces null, and null alone, with the sentence that nothing was written. An empty
  // string passes through and is shown as a dash.
  if (!applied) return null;
  const detail = applied.detail === undefined || applied.detail === null ? '' : prettyText(applied.detail);
  // Text and detail are separated by a blank line, and an absent one is dropped. With neither of
  // them, `changed` decides: true gives an empty string, meaning something was written that has no
  // text to show, and false gives null.
  return [applied.text, detail].filter(Boolean).join('\n\n') || (applied.changed ? '' : null);
}

/**
 * The entry's `price` is renamed to `usd` because the formatter of the same name is needed below.
 * `provider` stays in the rest object and is passed on with the model.
 */
function Facts({ status, model, usage, price: usd, priceExact, priceAs, ms, ...entry }: AiLogEntry) {
  const { t } = useTranslation();
  const { count, price, duration, tokens } = formatsOf();
  // The name the service reported is added in brackets only when it differs from the model used.
  // If asked and reported names agree, the line stays short.
  const reported = model.reported && model.reported !== model.used ? ` (${model.reported})` : '';
  // Shown as soon as one of the two counts is above zero, so 0 read and 500 written still prints
  // both. Without usage there is nothing to count.
  const cache =
    usage && (usage.cacheRead || usage.cacheWrite)
      ? ` · ${t('aiDictation.log.cache', 'cache : {{read}} lus, {{write}} écrits', {
          read: count(usage.cacheRead),
          write: count(usage.cacheWrite),
        })}`
      : '';
  // Names the model whose price was applied, and only for an estimate. An exact price needs no
  // such note even if `priceAs` is filled.
  const as =
    !priceExact && priceAs
      ? ` (${t('aiDictation.log.pricedAs', 'Au prix de {{model}}', { model: priceAs })})`
      : '';
  return (
    <Group gap="lg">
      <Text c={status === 'ok' ? undefined : 'red'}>{statusText(t, status)}</Text>
      <Text>{modelText(t, { provider: entry.provider, model }) + reported}</Text>
      <Text>{duration(ms)}</Text>
      <Text>{tokens(usage) + cache}</Text>
      <Text>{price(usd, priceExact) + as}</Text>
    </Group>
  );
}

/**
 * Keyed by plain strings, so the lookup accepts a value that has no wording here.
 */
const ends: Record<string, ReturnType<typeof text>> = {
  open: text('aiDictation.log.ends.open', 'En cours, ou coupée'),
  finished: text('aiDictation.log.ends.finished', 'Terminée'),
  error: text('aiDictation.log.ends.error', 'Interrompue par une erreur'),
  restarted: text('aiDictation.log.ends.restarted', 'Reprise dans une nouvelle connexion'),
};

function SpeechSession({ language, end, transcript }: NonNullable<AiLogEntry['session']>) {
  const { t } = useTranslation();
  // Undefined for an unlisted end, in which case the raw value is printed instead of a label.
  const ended = ends[end];
  return (
    <Section title={t('aiDictation.log.places.speechmatics', 'Écoute')}>
      <Text>{[language, ended ? t(ended.key, ended.french) : end].filter(Boolean).join(' · ')}</Text>
      <Box>{transcript}</Box>
    </Section>
  );
}

/**
 * Lists the exchanges in the order they are stored, numbered from 1. A missing status keeps its
 * place as a dash, while missing usage is left out of the line. When the response is empty, the
 * recorded failure takes its place, and the general sentence appears only if there is no failure
 * either.
 */
function Rounds({ rounds }: Pick<AiLogEntry, 'rounds'>) {
  const { t } = useTranslation();
  const { duration, tokens } = formatsOf();
  return (
    <Section title={t('aiDictation.log.detail.rounds', 'Échanges avec le service')}>
      {rounds.map(({ method, path, status, ms, usage, request, response, truncated, failure }, index) => (
        <Stack key={index} gap="xs">
          <Text fw={600}>
            {[`${index + 1}. ${method} ${path}`, status ?? '—', duration(ms), usage && tokens(usage)]
              .filter(Boolean)
              .join(' · ')}
          </Text>
          <Box>{prettyText(request)}</Box>
          <Box>
            {response
              ? prettyText(response)
              : (failure ?? t('aiDictation.log.detail.noResponse', 'Aucune réponse'))}
          </Box>
          {truncated && (
            <Text size="sm" c="dimmed">
              {t(
                'aiDictation.log.detail.truncated',
                'La réponse était plus longue. Seul son début est gardé.',
              )}
            </Text>
          )}
        </Stack>
      ))}
    </Section>
  );
}

/**
 * The common frame of the blocks above: a heading, an optional control at its right edge, and the
 * content below.
 */
function Section({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <Stack gap="xs">
      <Group justify="space-between">
        <Title order={3}>{title}</Title>
        {action}
      </Group>
      {children}
    </Stack>
  );
}

/** A text as it was sent or received. An empty one is a dash. */
function Box({ title, children }: { title?: string; children: string }) {
  // The content has to be a string, since it is trimmed before display; text made of spaces alone
  // therefore counts as empty. Line breaks are kept and long lines wrap. `tabIndex` lets the
  // keyboard reach the box, which is needed to scroll a text taller than its maximum height.
  return (
    <div>
      {title && (
        <Text size="sm" c="dimmed">
          {title}
        </Text>
      )}
      <Code block mah="24rem" tabIndex={0} style={{ overflow: 'auto', whiteSpace: 'pre-wrap' }}>
        {children.trim() || '—'}
      </Code>
    </div>
  );
}

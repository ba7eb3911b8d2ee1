/*
 * Shows when the last collection ran and lists each path it had a problem with under a readable
 * reason. LastRound fetches the round and renders nothing until there is one, while
 * CollectionRound works from its props alone.
 */
import { Alert, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { Refusal } from '../data/bridge.ts';
import { useAnswer } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';

export function LastRound() {
  const { data: round } = useAnswer('get-regibox-last-round', {});
  return round ? <CollectionRound round={round} /> : null;
}

interface Round {
  at: string;
  problems: { path: string; code: string }[];
}

/** When this computer last collected, and what it had to leave. The next round tries that again. */
export function CollectionRound({ round }: { round: Round }) {
  const { t } = useTranslation();
  const title = t('regiboxPage.lastRound', 'Dernière récupération : {{time}}', {
    time: printedMoment(round.at),
  });
  if (!round.problems.length) return <Text c="dimmed">{title}</Text>;

  // The order of the tests matters: ENOENT also fits the capitals pattern further down, so it has
  // to be caught first.
  const reasonOf = (code: string) => {
    if (code === 'ENOENT') return t('regiboxPage.folderNotFound', 'Ce dossier est introuvable.');
    if (code === 'interrupted') return t('regiboxPage.interrupted', 'La récupération a été interrompue.');
    if (code === 'fault') return t('regiboxPage.notSaved', 'Ce fichier n’a pas pu être enregistré.');
    // Codes in capitals, such as EACCES, are put into the sentence as they are. ENOSPC is kept out
    // so that it reaches the last line as disk_full.
    if (/^[A-Z_]+$/.test(code) && code !== 'ENOSPC')
      return t('regiboxPage.unreadable', 'Lecture impossible ({{code}}).', { code });
    // Lower-case codes other than those above arrive here unchanged.
    return errorText(new Refusal(code === 'ENOSPC' ? 'disk_full' : code));
  };
  return (
    <Alert color="red" title={title}>
      <Stack gap="sm" style={{ overflowWrap: 'anywhere' }}>
        {round.problems.map(({ path, code }, index) => (
          <div key={index}>
            <Text>{reasonOf(code)}</Text>
            <Text size="xs">{path}</Text>
          </div>
        ))}
      </Stack>
    </Alert>
  );
}

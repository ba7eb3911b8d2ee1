/*
 * Turns dictation problems into texts for the user. Microphone problems get an alert with a link
 * to the system's sound settings, while problems of a recording become a plain string that the
 * caller places in its own notice.
 */
import { Alert, Anchor } from '@mantine/core';
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import type { Conversation } from '../engine/dictation.ts';
import type { MicProblem } from '../engine/microphone.ts';

export function MicProblemText({ problem }: { problem: MicProblem }) {
  const { t } = useTranslation();
  const open = useAction('open-sound-settings');
  // Linux has no such page that every desktop knows.
  const hasSettings = /Win|Mac/.test(navigator.platform);
  // Has one text for each kind of microphone problem, so a new kind needs an entry here.
  const texts = {
    denied: t(
      'aiDictation.mic.denied',
      'Le microphone est bloqué. Autorisez-le dans les réglages du système, puis réessayez.',
    ),
    missing: t('aiDictation.mic.missing', 'Aucun microphone. Branchez-en un, puis réessayez.'),
    failed: t(
      'aiDictation.mic.failed',
      'Le microphone ne répond pas. Un autre programme l’utilise peut-être.',
    ),
  };
  // For a denied microphone the link opens the microphone page, where access is granted; for the
  // other kinds it opens the general sound page.
  return (
    <Alert color="red" p="xs" mb="xs" role="alert">
      {texts[problem]}{' '}
      {hasSettings && (
        <Anchor
          component="button"
          onClick={() => open.mutate({ page: problem === 'denied' ? 'microphone' : 'sound' })}
        >
          {t('aiDictation.mic.settings', 'Ouvrir les réglages du son')}
        </Anchor>
      )}
    </Alert>
  );
}

/** What happened to the recording. What was understood until then stays. */
export function problemText({ kind, detail }: NonNullable<Conversation['problem']>): string {
  // The detail of this kind is shown as it is, without translation. If it is missing, the text is
  // empty.
  if (kind === 'session') return detail ?? '';
  // Uses the global i18next instance, because this is a plain function and can't call a hook.
  if (kind === 'connection')
    return i18next.t('aiDictation.problem.connection', 'La connexion au service vocal est perdue.');
  // Has to come before the general text below, which would otherwise show the raw quota code to
  // the user. A missing detail falls through.
  if (detail?.startsWith('quota_exceeded'))
    return i18next.t('aiDictation.problem.quota', 'Le compte du service vocal a atteint sa limite.');
  return i18next.t('aiDictation.problem.service', 'Le service vocal s’est arrêté : {{detail}}', {
    detail,
  });
}

/*
 * Shows the recovery phrase on request, to users who may open patient records. One action fetches
 * it, and its state drives the whole section: no data means hidden, data means shown, and a
 * sealed-elsewhere error brings up a form to keep or replace the phrase. Replacing it runs the
 * fetch again.
 */
import { Button, Group, Paper, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../data/notifications.ts';
import { useAction } from '../data/operations.ts';
import { isSealedElsewhere } from '../data/refusals.ts';
import { text } from '../data/text.ts';
import { usePermission } from '../shell/context.ts';
import { Section } from '../ui/pages/section.tsx';
import { SealedSecretForm } from './sealed-secret-form.tsx';

/**
 * Exported because the backup password page refuses with the same words.
 */
export const whoSeesSecrets = text(
  'backup.whoSeesSecrets',
  'Ce secret ouvre tous les dossiers. Il faut donc aussi le droit « Ouvrir les dossiers des patients » pour le voir.',
);

/** The phrase is fetched only on request, and isn't cached. */
export function RecoveryPhraseSection() {
  const { t } = useTranslation();
  // An action and not a query, so nothing is fetched by merely opening the page.
  const show = useAction('show-recovery-phrase', {
    gcTime: 0,
    // A sealed phrase is answered by the form below, so only other errors are notified.
    onError: (error) => isSealedElsewhere(error) || notifyError(error),
  });
  // Fetching again clears the sealed error, which closes the form, and then shows the phrase now
  // in use.
  const replace = useAction('replace-recovery-phrase', { onSuccess: () => show.mutate({}) });
  const title = t('backupV2.phrase', 'Phrase de récupération');
  // The last hook of the component; the early returns come after it, so the hook order never
  // varies.
  if (!usePermission('patients.profile'))
    return (
      <Section title={title}>
        <Text>{t(whoSeesSecrets.key, whoSeesSecrets.french)}</Text>
      </Section>
    );
  if (isSealedElsewhere(show.error))
    return (
      <Section title={title}>
        <SealedSecretForm
          label={title}
          error={show.error}
          keepLabel={t('backupV2.keepPhrase', 'Reprendre cette phrase')}
          newLabel={t('backupV2.newPhrase', 'Créer une nouvelle phrase')}
          onChoose={(seed) => replace.mutate({ seed })}
        />
      </Section>
    );
  // The button needs no flag of its own: reset drops the fetched phrase, which hides it, and
  // showing it again means a new request. The phrase is marked translate="no" because a browser
  // that translated the words would make them useless for a restore.
  return (
    <Section title={title}>
      <Text>
        {t(
          'backupV2.phraseAbout',
          'Les sauvegardes sont chiffrées. Ces douze mots sont le seul moyen de les restaurer sur un autre ordinateur.',
        )}
      </Text>
      <Group>
        <Button
          variant="default"
          loading={show.isPending}
          onClick={() => (show.data ? show.reset() : show.mutate({}))}
        >
          {show.data
            ? t('backupV2.hideSeed', 'Masquer la phrase')
            : t('backupV2.showSeed', 'Afficher la phrase')}
        </Button>
      </Group>
      {show.data && (
        <Paper withBorder p="md">
          <Text c="red" mb="sm">
            {t(
              'backupV2.seedWarning',
              'Notez-la sur papier et gardez-la hors du cabinet. Qui la connaît peut lire vos sauvegardes ; personne ne peut la retrouver pour vous.',
            )}
          </Text>
          <Text ff="monospace" size="xl" style={{ wordSpacing: '0.6em' }} translate="no" data-recovery-phrase>
            {show.data}
          </Text>
        </Paper>
      )}
    </Section>
  );
}

import { Alert, Button, Group, List, Text } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { forgottenIn, without } from '../composer/forgotten.ts';
import type { Composer } from '../composer/store.ts';
import type { ComposerTab } from '../extension-points.ts';

interface Props {
  composer: Composer;
  tab: ComposerTab;
  onClose(): void;
  /** The print dialog. It takes its copy of the composer once this is answered. */
  children: ReactNode;
}

/** Names the forgotten lines that a print would take along, before its dialog opens. */
export function ForgottenFirst({ composer, tab, onClose, children }: Props) {
  const { t } = useTranslation();
  const [{ blocks, textLines, analyses }, setForgotten] = useState(() => forgottenIn(composer, tab.key));
  const lines = [
    ...blocks.map(({ line1, line2 }) => [line1, line2].filter(Boolean).join(' · ')),
    ...textLines.map(({ line_text }) => line_text),
    ...analyses.map(({ label, desc }) => label || desc),
  ];
  if (!lines.length) return children;

  const goOn = () => {
    composer.keepAll();
    setForgotten({ blocks: [], textLines: [], analyses: [] });
    if (!tab.isFilled(composer.state)) onClose();
  };
  const keep = () => {
    // Another workstation has printed them meanwhile. An empty sheet must not follow.
    if (!tab.isFilled(composer.state)) notifyError(new Refusal('prescription_issued'));
    goOn();
  };
  const remove = () => {
    // The composer may have been read again meanwhile.
    composer.set(without(composer.state, forgottenIn(composer, tab.key)));
    goOn();
  };
  return (
    <Dialog title={t('composer.forgottenTitle', 'Imprimer aussi ces lignes ?')} onClose={onClose}>
      {/* The notice takes the focus, so that a habitual Enter decides nothing. */}
      <Alert tabIndex={-1} data-autofocus color="yellow" role="alert">
        <Text fw={600}>{t('composer.forgotten', 'Déjà là à l’ouverture du dossier :')}</Text>
        <List my="xs">
          {lines.map((line, index) => (
            <List.Item key={`${index} ${line}`}>{line}</List.Item>
          ))}
        </List>
        <Group gap="sm" justify="end">
          <Button variant="default" onClick={remove}>
            {t('composer.removeForgotten', 'Retirer')}
          </Button>
          <Button variant="default" onClick={keep}>
            {t('composer.keepForgotten', 'Garder')}
          </Button>
        </Group>
      </Alert>
    </Dialog>
  );
}

import { Button, Group, Text } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { PathField } from '../path-field.tsx';

interface Props {
  about: string;
  /** What the button says. */
  action: string;
  isRunning: boolean;
  start(folder: string): void;
  /** Choices before the button. */
  choices?: ReactNode;
  /** What else can be done, after it. */
  children?: ReactNode;
}

/** A tool that looks through a folder of XML exports. */
export function FolderForm({ about, action, isRunning, start, choices, children }: Props) {
  const { t } = useTranslation();
  const [typed, setFolder] = useState('');
  const folder = typed.trim();
  const run = () => folder && !isRunning && start(folder);
  return (
    <>
      <Text>{about}</Text>
      <PathField
        autoFocus
        maw="40rem"
        label={t('gecamedTools.folder', 'Dossier des fichiers XML')}
        value={typed}
        onChange={setFolder}
        onKeyDown={(event) => event.key === 'Enter' && run()}
      />
      <Group>
        {choices}
        <Button disabled={!folder} loading={isRunning} onClick={run}>
          {action}
        </Button>
        {children}
      </Group>
    </>
  );
}

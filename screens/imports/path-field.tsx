import { Button, Group, TextInput, type TextInputProps } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  value: string;
  onChange(path: string): void;
  /** Called with a path from the dialog, which is complete, unlike one that is being typed. */
  onChosen?(path: string): void;
  /** Also offers to choose a single file. */
  orFile?: boolean;
  children?: ReactNode;
}

/** A folder of this computer: typed, pasted, or chosen in the system's dialog. */
export function PathField({ value, onChange, onChosen = onChange, orFile, ...input }: Props) {
  const { t } = useTranslation();
  const choose = useAction('choose-import-path', { onSuccess: (path) => path && onChosen(path) });
  return (
    <div>
      <TextInput
        {...input}
        spellCheck={false}
        autoComplete="off"
        value={value}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
      <Group gap="sm" mt="xs">
        <Button variant="default" onClick={() => choose.mutate({ kind: 'folder' })}>
          {t('imports.chooseFolder', 'Choisir un dossier')}
        </Button>
        {orFile && (
          <Button variant="default" onClick={() => choose.mutate({ kind: 'file' })}>
            {t('imports.chooseFile', 'Choisir un fichier')}
          </Button>
        )}
      </Group>
    </div>
  );
}

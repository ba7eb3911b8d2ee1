import { Input } from '@mantine/core';
import { IconFileCheck, IconUpload } from '@tabler/icons-react';
import { type DragEvent, type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import classes from './file-drop.module.css';

interface Props {
  label: string;
  description?: ReactNode;
  error?: ReactNode;
  file: File | null;
  onChange(file: File): void;
  /** The file extension, with its dot. Several are separated by commas. */
  ending: string;
  /** In mebibytes. */
  most: number;
  autoFocus?: boolean;
}

/** One file, dropped here or chosen in a dialog of the system. */
export function FileDrop({ label, description, error, file, onChange, ending, most, autoFocus }: Props) {
  const { t } = useTranslation();
  const id = useId();
  const [isOver, setOver] = useState(false);
  const [wrong, setWrong] = useState<string | null>(null);
  const take = (files: FileList | null) => {
    const chosen = files?.[0];
    if (!chosen) return;
    const isOther = !ending.split(',').some((each) => chosen.name.toLowerCase().endsWith(each));
    const isLarge = chosen.size > most * 1024 * 1024;
    setWrong(
      (isOther &&
        t('ui.fileEnding', 'Le nom du fichier doit finir par {{ending}}.', {
          ending: ending.replaceAll(',', ', '),
        })) ||
        (isLarge && t('ui.fileLarge', 'Ce fichier dépasse {{most}} Mo.', { most })) ||
        null,
    );
    if (!isOther && !isLarge) onChange(chosen);
  };
  const drag = (event: DragEvent, over: boolean) => {
    event.preventDefault();
    setOver(over);
  };
  return (
    <Input.Wrapper
      label={label}
      labelProps={{ htmlFor: id }}
      description={description}
      error={wrong ?? error}
    >
      <label
        className={classes.zone}
        data-over={isOver}
        data-error={Boolean(wrong ?? error)}
        onDragOver={(event) => drag(event, true)}
        onDragLeave={(event) => drag(event, false)}
        onDrop={(event) => {
          drag(event, false);
          take(event.dataTransfer.files);
        }}
      >
        <input
          id={id}
          type="file"
          accept={ending}
          // biome-ignore lint/a11y/noAutofocus: asked for by a page that is about this file
          autoFocus={autoFocus}
          onChange={(event) => {
            take(event.currentTarget.files);
            // So that a file of the same name can be chosen again after it was changed.
            event.currentTarget.value = '';
          }}
        />
        {file ? <IconFileCheck size={20} /> : <IconUpload size={20} />}
        <span>{file?.name ?? t('ui.fileDrop', 'Déposer le fichier ici, ou cliquer pour le choisir')}</span>
      </label>
    </Input.Wrapper>
  );
}

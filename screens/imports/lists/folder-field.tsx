import { Button, Group, Input, Text } from '@mantine/core';
import { useId, useRef } from 'react';
import { useTranslation } from 'react-i18next';

interface Props {
  label: string;
  ending: string;
  files: readonly File[];
  onChange(files: readonly File[]): void;
}

/** All files of a folder that have an ending. Also a workstation can send them to the practice server. */
export function FolderField({ label, ending, files, onChange }: Props) {
  const { t } = useTranslation();
  const id = useId();
  const input = useRef<HTMLInputElement>(null);
  // Archives of a Mac add hidden files beside the real ones.
  const isWanted = ({ name }: File) => name.toLowerCase().endsWith(ending) && !/^[._~]/.test(name);
  return (
    <Input.Wrapper label={label} labelProps={{ htmlFor: id }}>
      <Group gap="md" mt="xs">
        <Button id={id} autoFocus variant="default" onClick={() => input.current?.click()}>
          {t('imports.chooseFolder', 'Choisir un dossier')}
        </Button>
        {files.length > 0 && (
          <Text>{t('personLists.folderFiles', 'Fichiers trouvés : {{count}}', { count: files.length })}</Text>
        )}
      </Group>
      <input
        ref={input}
        hidden
        type="file"
        multiple
        {...{ webkitdirectory: '' }}
        onChange={(event) => onChange([...(event.currentTarget.files ?? [])].filter(isWanted))}
      />
    </Input.Wrapper>
  );
}

/** Stays below what the practice server takes in one upload. */
const PART_BYTES = 100 * 1024 ** 2;
const PART_FILES = 5000;

/** The files in parts, each for an upload of its own. */
export function inUploads(files: readonly File[]): File[][] {
  const parts: File[][] = [[]];
  let bytes = 0;
  for (const file of files) {
    const part = parts.at(-1)!;
    bytes += file.size;
    if (part.length && (bytes > PART_BYTES || part.length === PART_FILES)) {
      parts.push([file]);
      bytes = file.size;
    } else part.push(file);
  }
  return parts;
}

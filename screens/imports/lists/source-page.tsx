import { Button } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { upload, useAction } from '../../data/operations.ts';
import { FileDrop } from '../../ui/file-drop.tsx';
import { SettingsPage } from '../../ui/layouts.tsx';
import { MainAction } from '../../ui/main-action.tsx';
import { Section } from '../../ui/section.tsx';
import { Failed } from '../../ui/states.tsx';
import { ColumnsForm, useColumns } from './columns-form.tsx';
import { listKinds, reviewPath } from './kinds.ts';

const MOST_MEBIBYTES = 200;

/** Reads a list of patients from another program. Nothing is written before the review. */
export function ListSourcePage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const [kind, { file: label, ending, hasColumns }] = Object.entries(listKinds).find(
    ([, { path }]) => path === pathname,
  )!;
  const [file, setFile] = useState<File | null>(null);
  const columns = useColumns(hasColumns ? file : null);
  const read = useAction('read-person-list', {
    mutationFn: (input) => upload('read-person-list', input, file!),
    onSuccess: () => navigate(reviewPath),
  });
  const isReady = file && (!hasColumns || columns.isReady);
  const start = () =>
    read.mutate({
      kind: kind as PersonListKind,
      files: [{ name: file!.name, size: file!.size }],
      ...(hasColumns && { columns: columns.mapping, flags: columns.flags }),
    });
  return (
    <SettingsPage>
      <Section title={t('personLists.file', 'Liste')}>
        <FileDrop
          autoFocus
          label={t(label.key, label.french)}
          ending={ending}
          most={MOST_MEBIBYTES}
          file={file}
          onChange={setFile}
        />
        {columns.error && <Failed error={columns.error} retry={columns.retry} />}
      </Section>
      {hasColumns && columns.found && (
        <Section title={t('personLists.columns', 'Colonnes')}>
          <ColumnsForm {...columns} found={columns.found} />
        </Section>
      )}
      <MainAction>
        <Button disabled={!isReady} loading={read.isPending} onClick={start}>
          {t('personLists.read', 'Lire la liste')}
        </Button>
      </MainAction>
    </SettingsPage>
  );
}

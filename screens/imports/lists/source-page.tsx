/*
 * Lets the user choose where a list is read from, sends it to be read, and goes on to the review.
 * What the form asks for depends on the kind of list: one file, two files, a folder sent in parts,
 * or the path of a folder where the installation holds the data itself. Both ways of reading share
 * the same follow-up: success opens the review, and a refusal because of a list under review can
 * lead to a second try that replaces it.
 */
import { Button, Checkbox, Group, Select } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { columnsOfList } from '#shared/imports/lists/columns.ts';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { upload, useAction, useAnswer } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { holdsData } from '../../shell/page.ts';
import { FileDrop } from '../../ui/forms/file-drop.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { AS_WRITTEN, codePages } from '../code-page.tsx';
import { PathField } from '../path-field.tsx';
import { ColumnsForm, useColumns } from './columns-form.tsx';
import { FolderField, inUploads } from './folder-field.tsx';
import { listKinds, reviewPath } from './kinds.ts';
import { askToReplace } from './replace-list.ts';

/**
 * Limit handed to each file field, so two files are each measured against it.
 */
const MOST_MEBIBYTES = 200;

export function ListSourcePage() {
  const { pathname } = useLocation();
  // The kind comes from the address alone. The page has to be routed at one of the paths in
  // listKinds, since nothing below copes with a missing kind.
  const kind = (Object.keys(listKinds) as PersonListKind[]).find(
    (each) => listKinds[each].path === pathname,
  )!;
  // The key gives each kind a fresh form; without it, a file chosen for one kind would still be
  // there after moving to another.
  return (
    <SettingsPage>
      <ListSource key={kind} kind={kind} />
    </SettingsPage>
  );
}

/** Reads a list of patients from another program. Nothing is written before the review. */
export function ListSource({ kind }: { kind: PersonListKind }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { file: label, isFolder, secondFile, ending, hasCodePage, flags: flagNames = {} } = listKinds[kind];
  const [file, setFile] = useState<File | null>(null);
  const [second, setSecond] = useState<File | null>(null);
  const [folder, setFolder] = useState<readonly File[]>([]);
  // Empty places are dropped, so the length tells how many files were really chosen. The first
  // file stays ahead of the second.
  const files = isFolder ? folder : [file, second].filter((each) => each !== null);
  const [codePage, setCodePage] = useState<string>(AS_WRITTEN);
  // From a review that left somebody out: the options that would take them in.
  const wanted = useLocation().state;
  // For a folder, file stays null, so no columns are looked for in it. The navigation state is
  // null when there is none, hence the change to undefined.
  const columns = useColumns(kind, file, wanted ?? undefined);
  const { flags, mapping, change } = columns;
  const onSuccess = () => navigate(reviewPath);
  // A single upload carries one or two files. A folder goes up in several, one after the other,
  // because each part has to say where it belongs.
  const read = useAction('read-person-list', {
    async mutationFn(input) {
      if (!isFolder) return upload('read-person-list', input, files);
      const parts = inUploads(files);
      // Shared by the parts of one run, and made anew when the run is repeated.
      const id = crypto.randomUUID();
      let found = 0;
      for (const [index, part] of parts.entries()) {
        // Of three parts, the indexes are 0, 1 and 2, and only the last has isLast set. A part
        // that fails ends the loop, so the last one is not sent after a gap.
        const place = { id, index, isLast: index === parts.length - 1 };
        found = await upload('read-person-list', { ...input, files: namesOf(part), part: place }, part);
      }
      // The answer to the last part stands for the whole folder.
      return found;
    },
    onSuccess,
    // The second try sends the same input with the id of the list to replace, so the user needn't
    // fill in the form again. A folder is then uploaded again from its first part.
    onError: (error, input) => askToReplace(error, (replaces) => read.mutate({ ...input, replaces })),
  });
  // Sends only the path; no file passes through the browser.
  const readFolder = useAction('read-person-folder', {
    onSuccess,
    onError: (error, input) => askToReplace(error, (replaces) => readFolder.mutate({ ...input, replaces })),
  });
  const [path, setPath] = useState('');
  // Where the databases are, a large folder needs no copy.
  const hasPath = holdsData(useInstallation()) && isFolder;
  // A path only has to be more than blanks. Otherwise there must be a file, both files where the
  // kind has a second one, and columns that are settled: one file of two is not enough.
  const isReady = hasPath
    ? path.trim() !== ''
    : files.length > 0 && (!secondFile || files.length === 2) && columns.isReady;
  const start = () => {
    if (hasPath) return readFolder.mutate({ folder: path });
    // Names and sizes go with the request, the files themselves with the upload. The code page is
    // left out when the text is to be taken as written; otherwise the string held by the select
    // becomes a number.
    read.mutate({
      kind,
      files: namesOf(files),
      columns: mapping,
      flags,
      ...(codePage !== AS_WRITTEN && { codePage: Number(codePage) }),
    });
  };
  const hasFlags = Object.keys(flagNames).length > 0;
  return (
    <Form
      isPage
      guard={false}
      submit={t('personLists.read', 'Lire la liste')}
      isComplete={isReady}
      isBusy={read.isPending || readFolder.isPending}
      onSubmit={start}
    >
      <Section title={t('personLists.file', 'Liste')}>
        {hasPath ? (
          <PathField autoFocus label={t(label.key, label.french)} value={path} onChange={setPath} />
        ) : isFolder ? (
          <FolderField
            label={t(label.key, label.french)}
            ending={ending}
            files={folder}
            onChange={setFolder}
          />
        ) : (
          <FileDrop
            autoFocus
            label={t(label.key, label.french)}
            ending={ending}
            most={MOST_MEBIBYTES}
            file={file}
            onChange={setFile}
          />
        )}
        {secondFile && (
          <FileDrop
            label={t(secondFile.key, secondFile.french)}
            ending={ending}
            most={MOST_MEBIBYTES}
            file={second}
            onChange={setSecond}
          />
        )}
        {kind === 'spreadsheet' && !file && <SampleList onChoose={setFile} />}
        {columns.error && <Failed error={columns.error} retry={columns.retry} />}
        {hasCodePage && (
          <Select
            label={t('imports.codePage', 'Caractères accentués')}
            description={t(
              'personLists.codePageHint',
              'Changez-les si les noms de la liste lue sont mal écrits.',
            )}
            allowDeselect={false}
            data={Object.entries(codePages).map(([value, { key, french }]) => ({
              value,
              label: t(key, french),
            }))}
            value={codePage}
            onChange={(value) => value && setCodePage(value)}
          />
        )}
      </Section>
      {file && columns.found && columnsOfList(kind) && (
        <Section title={t('personLists.columns', 'Colonnes')}>
          <ColumnsForm kind={kind} mapping={mapping} found={columns.found} change={change} />
        </Section>
      )}
      {hasFlags && (
        <Section title={t('personLists.options', 'Options')}>
          {Object.entries(flagNames).map(([flag, name]) => (
            <Checkbox
              key={flag}
              label={t(name.key, name.french)}
              checked={flags[flag] ?? false}
              onChange={(event) => change({ flags: { ...flags, [flag]: event.currentTarget.checked } })}
            />
          ))}
        </Section>
      )}
    </Form>
  );
}

/**
 * Used for the whole choice as well as for each part of a folder, where the part's own names take
 * the place of the full list.
 */
const namesOf = (files: readonly File[]) => files.map(({ name, size }) => ({ name, size }));

/** In the demo, a list to begin with. */
function SampleList({ onChoose }: { onChoose(file: File): void }) {
  const { t } = useTranslation();
  const sample = useAnswer('get-sample-list', {}).data;
  // Nothing is shown while the answer is awaited, or when there is no sample to offer.
  if (!sample) return null;
  // The text is wrapped in a File, so the sample takes the same way through columns and upload as
  // a file chosen by hand.
  return (
    <Group>
      <Button
        variant="default"
        onClick={() => onChoose(new File([sample], t('personLists.sampleName', 'exemple.csv')))}
      >
        {t('personLists.sample', 'Prendre l’exemple de la démonstration')}
      </Button>
    </Group>
  );
}

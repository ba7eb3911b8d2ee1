/*
 * Takes over the physicians' templates, either from the loaded database or from a CSV file. A
 * switch chooses the source and mounts one of two components, each with its own action. The
 * database way shows the templates before they are added; the file way uploads the file and
 * reports the counts afterwards. Both tell how many templates were added and how many were there
 * already.
 */
import { Badge, Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, upload, useAction, useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { FileDrop } from '../../ui/forms/file-drop.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';

/** The physicians' own templates: prescription texts and sets of invoice codes. */
export function Templates() {
  const { t } = useTranslation();
  // Changing the source unmounts the other component, so a file that was chosen but not sent has
  // to be chosen again after switching back and forth.
  const [source, setSource] = useState('dump');
  return (
    <Stack flex={1} mih={0}>
      <Text>
        {t(
          'gecamedTemplatesTab.description',
          'Reprend les modèles des médecins de Gecamed : les textes d’ordonnances, avec leur type comme catégorie, et les jeux de codes de facturation. Ceux qui sont déjà là restent comme ils sont.',
        )}
      </Text>
      <SegmentedControl
        w="fit-content"
        aria-label={t('gecamedTemplatesTab.source', 'Source des modèles')}
        value={source}
        onChange={setSource}
        data={[
          { value: 'dump', label: t('gecamedTemplatesTab.sourceDump', 'Base de données chargée') },
          { value: 'csv', label: t('gecamedTemplatesTab.sourceCsv', 'Fichier CSV') },
        ]}
      />
      {source === 'dump' ? <FromDump /> : <FromFile />}
    </Stack>
  );
}

/**
 * One text template; the code sets of the same answer are shown as badges and not in the table.
 */
type Template = AnswerOf<'get-gecamed-templates'>['texts'][number];

/**
 * Lists the templates of the loaded database and adds them in one go. The action gets no
 * selection: filtering the table narrows what is seen, not what is added. The button counts texts
 * and code sets together, so 12 texts and 3 sets read as 15, and it is disabled only if both are
 * empty.
 */
function FromDump() {
  const { t } = useTranslation();
  const templates = useAnswer('get-gecamed-templates', {});
  const add = useAction('add-gecamed-templates', {
    // The second sentence appears only if something was skipped. Otherwise the condition yields
    // false, which the filter removes before the parts are joined.
    onSuccess: ({ texts, sets, skipped }) =>
      notifySuccess(
        [
          t('gecamedTemplatesTab.result', 'Textes ajoutés : {{texts}}. Jeux de codes ajoutés : {{sets}}.', {
            texts,
            sets,
          }),
          skipped > 0 && t('gecamedTemplatesTab.resultSkipped', 'Déjà là : {{count}}.', { count: skipped }),
        ]
          .filter(Boolean)
          .join(' '),
      ),
  });
  const { error } = templates;
  // Without a loaded Gecamed database there is nothing to list, which is an ordinary state here
  // and not a failure. These two refusals therefore get a hint on what to do first, while other
  // errors go on to Answered.
  if (error instanceof Refusal && ['import_not_loaded', 'no_gecamed_dump'].includes(error.code))
    return (
      <Empty>
        {t('gecamedTools.noDump', 'Chargez d’abord la base de données de Gecamed sur la page d’import.')}
      </Empty>
    );
  // Table rows are keyed by name and text together, so two templates may share a name as long as
  // their texts differ. The badges are keyed by name alone and count on set names being distinct.
  return (
    <Answered by={templates}>
      {({ texts, codeSets }) => (
        <>
          <Group>
            <Button
              disabled={!texts.length && !codeSets.length}
              loading={add.isPending}
              onClick={() => add.mutate({})}
            >
              {t('gecamedTemplatesTab.import', 'Ajouter les modèles ({{count}})', {
                count: texts.length + codeSets.length,
              })}
            </Button>
            {codeSets.map(({ name, codes }) => (
              <Badge key={name} variant="default" tt="none">
                {name}
                {colon()} {codes.map(({ code }) => code).join(', ')}
              </Badge>
            ))}
          </Group>
          <DataTable<Template>
            label={t('gecamedTools.templates', 'Modèles')}
            rows={{ ...templates, data: texts }}
            keyOf={({ name, text }) => `${name}\n${text}`}
            empty={
              <Empty>
                {t('gecamedTemplatesTab.none', 'Cette base de données n’a pas de modèles de textes.')}
              </Empty>
            }
            columns={[
              {
                title: t('gecamedTemplatesTab.colCategory', 'Catégorie'),
                value: ({ category }) => category,
                filterBy: ({ category }) => category,
              },
              {
                title: t('gecamedTemplatesTab.colName', 'Nom'),
                value: ({ name }) => name,
                filterBy: ({ name }) => name,
              },
              {
                title: t('gecamedTemplatesTab.colText', 'Texte'),
                // Runs of spaces and line breaks become one space, so a long prescription stays
                // compact in its cell. The filter below gets the text as it is stored.
                value: ({ text }) => text.replace(/\s+/g, ' '),
                filterBy: ({ text }) => text,
                width: '32rem',
              },
            ]}
          />
        </>
      )}
    </Answered>
  );
}

/**
 * Adds templates from an exported CSV file. The chosen file lives in local state and is what
 * enables the button.
 */
function FromFile() {
  const { t } = useTranslation();
  const [file, setFile] = useState<File | null>(null);
  const add = useAction('add-gecamed-templates-file', {
    // Replaces the usual call, because a file has to be uploaded with it. The file cannot be null
    // here: the button that starts the action is disabled without one.
    mutationFn: () => upload('add-gecamed-templates-file', {}, file!),
    onSuccess({ texts, skipped }) {
      // Clearing the file disables the button, so the same file is not sent twice by a second
      // click. After a failure it stays chosen and can be sent again.
      setFile(null);
      notifySuccess(
        t('templatesGecamedImport.importSuccess', 'Modèles ajoutés : {{texts}}. Déjà là : {{skipped}}.', {
          texts,
          skipped,
        }),
      );
    },
  });
  return (
    <Stack maw="40rem">
      <FileDrop
        label={t('templatesGecamedImport.dropText', 'Modèles exportés de Gecamed (.csv)')}
        ending=".csv"
        most={20}
        file={file}
        onChange={setFile}
      />
      <Group>
        <Button disabled={!file} loading={add.isPending} onClick={() => add.mutate({})}>
          {t('templatesGecamedImport.importTemplates', 'Ajouter les modèles')}
        </Button>
      </Group>
    </Stack>
  );
}

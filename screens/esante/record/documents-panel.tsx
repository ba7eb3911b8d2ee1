/*
 * Lists the documents of a patient's shared record with the filters above them. The panel holds
 * neither the filters nor the results: each change goes out as a complete `Filters` object through
 * `onFilter`, and the outcome comes back as `documents` and `isSearching`. `TypeFilter` differs in
 * that it keeps the typing to itself until a field is left. Rows open through `onRead`, while
 * downloads run from here as a card task.
 */
import { ActionIcon, Button, Group, Select, Text, TextInput } from '@mantine/core';
import { IconDownload, IconReplace } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import {
  type DspCodeSystemOptions,
  dspClassOptions,
  dspConfidentialityOptions,
  dspFormatOptions,
  dspTypeOptions,
} from '#shared/esante/codes.ts';
import { type AnswerOf, useRequest } from '../../data/operations.ts';
import { formatSize } from '../../ui/file-size.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { fieldsOf } from '../../ui/forms/use-fields.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Empty, Loading } from '../../ui/pages/states.tsx';
import { useCardTask } from '../card/use-card.tsx';
import type { Filters } from './filters.ts';
import { printedHl7Day } from './hl7-day.ts';
import classes from './page.module.css';
import type { SharedPatient } from './page.tsx';

/**
 * Taken from the answer of the search operation, so the type follows whatever that operation
 * returns.
 */
export type ListedDocument = AnswerOf<'find-shared-documents'>[0];

/**
 * `documents` is null when there is no list to show, which is not the same as an empty list: null
 * leads to the loading or retry display, while an empty list says that no document fits the
 * filters.
 */
interface Props {
  patient: SharedPatient | null;
  documents: ListedDocument[] | null;
  isSearching: boolean;
  filters: Filters;
  onFilter(filters: Filters): void;
  read: ListedDocument | null;
  onRead(document: ListedDocument): void;
  /** Missing where nothing may be replaced. */
  onReplace?(document: ListedDocument): void;
}

/**
 * The label of the code list comes first, then the words that came with the document, then the
 * bare code. A code missing from the list and sent without words thus still shows as itself, and
 * no code at all gives an empty string.
 */
const nameOf = (options: DspCodeSystemOptions, code?: string, display?: string) =>
  options.findOptionByCode(code)?.baseLabel ?? display ?? code ?? '';

/** The documents of the patient's record. A click or Enter opens one beside the list. */
export function DocumentsPanel({ patient, documents, isSearching, filters, onFilter, ...props }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  // Each field reports only its own change, so it is merged over the current filters before going
  // out. `onFilter` expects the whole set.
  const field = fieldsOf(filters, (changes) => onFilter({ ...filters, ...changes }));
  // The `!` holds because the download buttons are only drawn below the return for a missing
  // patient. A document without a title takes its number as file name. One task serves all the
  // rows, so `isRunning` puts every download button in its loading state during a download.
  const download = useCardTask((document: ListedDocument) =>
    request('download-shared-document', {
      dspId: patient!.dspId,
      documentUniqueId: document.documentUniqueId,
      repositoryUniqueId: document.repositoryUniqueId,
      homeCommunityId: document.homeCommunityId,
      fileName: document.title ?? document.documentUniqueId,
    }),
  );
  // Comes after the hooks, since React needs them called in the same order on every render, with
  // or without a patient.
  if (!patient)
    return (
      <section className={classes.panel}>
        <Empty>
          {t('dsp.noPatient', 'Cherchez un patient pour voir les documents de son dossier de soins partagé.')}
        </Empty>
      </section>
    );
  // Gives the search the shape `DataTable` takes its rows in. `error` stays null because a missing
  // list is handled by the panel itself, with the retry button.
  const rows = {
    data: documents ?? undefined,
    error: null,
    isFetching: isSearching,
    // Hands back the same filters, as the retry button does. Both count on `onFilter` starting a
    // search even when nothing in the filters has changed.
    refetch: () => onFilter(filters),
  };
  // A list already there stays on screen during a new search, as the loading display needs
  // `documents` to be null. The `key` on `TypeFilter` is needed because its inputs only read their
  // value when they mount: when a code brings another system, the new key makes fresh inputs that
  // show it.
  return (
    <section className={classes.panel} aria-label={t('dsp.documents', 'Documents')}>
      <Group gap="sm" align="end">
        <Select
          w="9rem"
          allowDeselect={false}
          label={t('dsp.status', 'État')}
          data={[
            { value: 'Approved', label: t('dsp.statusApproved', 'Valables') },
            { value: 'Deprecated', label: t('dsp.statusDeprecated', 'Remplacés') },
          ]}
          {...field('status')}
          onChange={(status) => onFilter({ ...filters, status: status ?? 'Approved' })}
        />
        <DateField means="last" w="8.5rem" label={t('dsp.createdFrom', 'Créés du')} {...field('from')} />
        <DateField means="last" w="8.5rem" label={t('dsp.createdTo', 'au')} {...field('to')} />
        <TypeFilter
          key={`${filters.typeCode} ${filters.codingScheme}`}
          filters={filters}
          onFilter={onFilter}
        />
      </Group>
      {!documents && isSearching && <Loading />}
      {!documents && !isSearching && (
        <Empty
          action={
            <Button variant="default" onClick={() => onFilter(filters)}>
              {t('ui.retry', 'Réessayer')}
            </Button>
          }
        >
          {t('dsp.documentsNotRead', 'Les documents du dossier partagé n’ont pas été lus.')}
        </Empty>
      )}
      {documents && (
        <DataTable
          label={t('dsp.documents', 'Documents')}
          rows={rows}
          keyOf={({ documentUniqueId }) => documentUniqueId}
          onOpen={props.onRead}
          empty={<Empty>{t('dsp.noDocuments', 'Aucun document ne correspond à ces filtres.')}</Empty>}
          columns={[
            {
              title: t('dsp.title', 'Titre'),
              // An untitled document has its number as value, although the cell reads "Sans
              // titre". Its row can then still be told from other untitled ones.
              value: ({ title, documentUniqueId }) => title ?? documentUniqueId,
              // Bold marks the open document by object identity, so `read` has to be an object out
              // of this same list and not a copy of it.
              show: (document) => (
                <Text inherit truncate fw={document === props.read ? 700 : undefined}>
                  {document.title ?? t('dsp.untitled', 'Sans titre')}
                </Text>
              ),
            },
            {
              title: t('dsp.created', 'Créé le'),
              width: '6.5rem',
              // The value stays in its stored form, year first, where the order of the text is the
              // order in time. The printed "27/12/2026" would not keep that order.
              value: ({ creationTime }) => creationTime,
              show: ({ creationTime }) => printedHl7Day(creationTime),
            },
            {
              title: t('dsp.type', 'Type'),
              room: 'some',
              value: ({ typeCode, typeCodeDisplay }) => nameOf(dspTypeOptions, typeCode, typeCodeDisplay),
            },
            {
              title: t('dsp.class', 'Classe'),
              room: 'medium',
              value: ({ classCode, classCodeDisplay }) =>
                nameOf(dspClassOptions, classCode, classCodeDisplay),
            },
            {
              title: t('dsp.confidentiality', 'Confidentialité'),
              room: 'wide',
              width: '7.5rem',
              // No words are passed for this code, so one that is not in the list is shown as the
              // bare code.
              value: ({ confidentialityCode }) => nameOf(dspConfidentialityOptions, confidentialityCode),
            },
            {
              title: t('dsp.format', 'Format'),
              room: 'wide',
              width: '5rem',
              value: ({ formatCode, formatCodeDisplay }) =>
                nameOf(dspFormatOptions, formatCode, formatCodeDisplay),
            },
            {
              title: t('dsp.size', 'Taille'),
              room: 'medium',
              width: '5rem',
              align: 'end',
              value: ({ sizeBytes }) => sizeBytes,
              // A size that is missing or zero leaves the cell empty.
              show: ({ sizeBytes }) => (sizeBytes ? formatSize(sizeBytes) : ''),
            },
            {
              title: t('dsp.documentId', 'Numéro'),
              room: 'wide',
              value: ({ documentUniqueId }) => documentUniqueId,
            },
          ]}
          actionsWidth="5rem"
          actions={(document) => (
            <Group gap={0} wrap="nowrap">
              <ActionIcon
                aria-label={t('dsp.download', 'Télécharger « {{title}} »', { title: document.title })}
                loading={download.isRunning}
                onClick={() => download.run(document)}
              >
                <IconDownload size={16} />
              </ActionIcon>
              {props.onReplace && (
                <ActionIcon
                  aria-label={t('dsp.replace', 'Remplacer « {{title}} »', { title: document.title })}
                  onClick={() => props.onReplace?.(document)}
                >
                  <IconReplace size={16} />
                </ActionIcon>
              )}
            </Group>
          )}
        />
      )}
    </section>
  );
}

/** Enter or leaving a field ends the typing. A known code brings its system. */
function TypeFilter({ filters, onFilter }: Pick<Props, 'filters' | 'onFilter'>) {
  const { t } = useTranslation();
  // The input is uncontrolled: `stored` is only its starting value, and what is typed reaches the
  // filters when the field is left. This way a search does not start at every key.
  const input = (label: string, stored: string, change: (typed: string) => Partial<Filters>) => (
    <TextInput
      w="9rem"
      label={label}
      defaultValue={stored}
      onBlur={({ currentTarget: { value } }) => {
        // Leaving a field untouched, or with only blanks added around the text, starts no search.
        // Enter merely takes the focus away, so both ways of finishing pass through here, and
        // Enter does not search twice.
        if (value.trim() !== stored) onFilter({ ...filters, ...change(value.trim()) });
      }}
      onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
    />
  );
  // A listed code takes the system of its option, and an unlisted one takes LOINC. The second
  // field then lets the user name another system, and emptying it falls back to LOINC. It is
  // hidden without a code, as `searchOf` ignores a system on its own.
  return (
    <>
      {input(t('dsp.typeCode', 'Code du type'), filters.typeCode, (typeCode) => ({
        typeCode,
        codingScheme: dspTypeOptions.findOptionByCode(typeCode)?.scheme ?? LOINC,
      }))}
      {filters.typeCode &&
        input(t('dsp.entrySystem', 'Système de codes'), filters.codingScheme, (codingScheme) => ({
          codingScheme: codingScheme || LOINC,
        }))}
    </>
  );
}
/**
 * May stand below its use, because it is read only when a field is left, long after the module has
 * been evaluated.
 */
const LOINC = '2.16.840.1.113883.6.1';

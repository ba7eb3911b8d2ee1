/*
 * Supplies the patient's history with its file rows: their titles, categories and marks, the text
 * by which they are found, their actions, and the icon and thumbnail beside them. `entries` puts
 * the file itself into each item as `record`, and the actions and the attachment work from there.
 * Dialogs are opened through the row's host, so a row keeps no dialog state of its own. An item
 * with an `origin` belongs to another doctor, whose code goes along to the download, the thumbnail
 * and the preview.
 */
import { Group, UnstyledButton } from '@mantine/core';
import { IconFile, IconFileText, IconFileTypePdf, IconFileZip, IconTable } from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { labelCategory } from '#shared/files/labels.ts';
import { labTitles } from '#shared/labs/titles.ts';
import type { PatientFile } from '#shared/records/aggregate.ts';
import { fileUrl, useRequest, WindowDoctor } from '../../data/operations.ts';
import type { HistoryItem, HistoryLine, HistoryRows, RowHost } from '../../record/history/history-kind.ts';
import { useRecordSettings } from '../../record/layout/record-layout.ts';
import { NamedIcon } from '../../ui/forms/named-icon.tsx';
import { shownLabStatus } from '../lab-results/lab-status.tsx';
import { useFileLabels } from '../labels.ts';
import { effectiveType, imageTypes } from '../preview/viewers.ts';
import { type DocumentView, displayTitle } from '../stored/stored-document.ts';
import { useDownload } from '../stored/use-download.ts';
import { ViewBadges } from '../stored/view-badges.tsx';
import { FileDialog } from './file-dialog.tsx';
import { MoveFileDialog } from './move-dialog.tsx';
import classes from './record.module.css';
import { RecordPreview } from './record-preview.tsx';

export const fileRows: HistoryRows<PatientFile> = {
  // Superseded files get no row. Each row is in `otherFiles`, and also in its label's category if
  // it has a label; null and 0 both count as none. An empty title falls back to the file name,
  // then to undefined.
  entries: ({ files }, { t }) =>
    files
      .filter((file) => !file.is_superseded)
      .map((file) => ({
        key: `file-${file.id}`,
        date: file.created_at,
        categories: ['otherFiles', ...(file.content_type ? [labelCategory(file.content_type)] : [])],
        title: displayTitle(file) || file.name || undefined,
        marks: [
          ...(file.regibox_examination_status ? [shownLabStatus(file.regibox_examination_status, t)] : []),
          ...(file.uploaded_at ? [t('prescriptionRow.inPatientApp', 'dans l’application du patient')] : []),
        ],
        // A function, so the lines are built only when they are asked for. The note is an ordinary
        // line, while those from `searchedLines` are marked as hidden.
        lines: () => [...(file.description ? [{ text: file.description }] : []), ...searchedLines(file, t)],
        document: { kind: 'files', id: file.id },
        record: file,
      })),

  // Calls hooks, so it has to run while a component renders, not from a click. The functions that
  // it returns are what a click may call.
  useActions(item, host) {
    const request = useRequest();
    const download = useDownload(item.origin?.doctorCode);
    const fileId = item.record.id;
    return {
      open: () => openPreview(item, host),
      edit: () => host.openDialog((close) => <FileDialog file={item.record} onClose={close} />),
      download: () => download.mutate({ fileId }),
      move: () => host.openDialog((close) => <MoveFileDialog file={item.record} onClose={close} />),
      delete: () => request('delete-file', { fileId }),
    };
  },

  // Shows the type icon, the badges of the views and, for image types, a thumbnail. If the picture
  // fails to load, `hasThumbnail` turns false and the icon stays alone until the component is
  // mounted again. The buttons have a `tabIndex` of -1, which keeps them out of the tab order.
  Attachment({ item, host }) {
    const { t } = useTranslation();
    const own = use(WindowDoctor);
    const [hasThumbnail, setHasThumbnail] = useState(true);
    const file = item.record;
    const type = effectiveType(file.type, file.name);
    return (
      <Group gap="xs" align="start" className={classes.attachment}>
        <FileIcon type={type} labelId={file.content_type} />
        <ViewBadges document={file} tabIndex={-1} onOpen={(view) => openPreview(item, host, view)} />
        {hasThumbnail && imageTypes.includes(type) && (
          <UnstyledButton tabIndex={-1} onClick={() => openPreview(item, host)}>
            <img
              alt={t('preview.label', 'Aperçu : {{name}}', { name: item.title })}
              src={fileUrl('read-file', { fileId: file.id }, item.origin?.doctorCode ?? own)}
              decoding="async"
              onError={() => setHasThumbnail(false)}
            />
          </UnstyledButton>
        )}
      </Group>
    );
  },
};

/** A titled document is also found by its files' names and by the analyses that it holds. */
function searchedLines(file: PatientFile, t: TFunction): HistoryLine[] {
  const fileName = t('historyColumn.searchFileName', 'Nom du fichier');
  const analyses = t('historyColumn.searchAnalyses', 'Analyses');
  // Null and empty texts drop out, as `flatMap` turns them into an empty list: a file with a name
  // but no child file and no analyses gives one line.
  return [
    { label: fileName, text: file.name },
    { label: fileName, text: file.child_file_name },
    { label: analyses, text: labTitles(file.regibox_titles).join(', ') },
  ].flatMap(({ label, text }) => (text ? { label, text, isHidden: true } : []));
}

/**
 * Without a `view`, `startView` is undefined and the preview starts with the file's first view.
 */
const openPreview = ({ record, origin }: HistoryItem<PatientFile>, host: RowHost, view?: DocumentView) =>
  host.openDialog((close) => (
    <RecordPreview file={record} doctor={origin?.doctorCode} startView={view} onClose={close} />
  ));

/** `colorKey` names the colour in the doctor's history icon colours. */
const typeIcons = [
  { types: ['doc', 'docx'], Icon: IconFileText, colorKey: 'doc' },
  { types: ['pdf'], Icon: IconFileTypePdf, colorKey: 'pdf' },
  { types: ['csv'], Icon: IconTable, colorKey: 'csv' },
  { types: ['zip', 'rar'], Icon: IconFileZip, colorKey: 'zip' },
];

/**
 * The icon of the file's label wins over the one for its type. Until the settings are loaded, or
 * if they hold no colour for the key, the type icon is dimmed.
 */
function FileIcon({ type, labelId }: { type: string; labelId: number | null }) {
  const label = useFileLabels().labelsById.get(labelId ?? 0);
  const colors = useRecordSettings().data?.historyIconColors;
  if (label?.icon) return <NamedIcon name={label.icon} color={label.color} title={label.name} />;
  // The empty object lets both defaults apply to a type that isn't listed: "docx" gives
  // `IconFileText` with the `doc` colour, "txt" gives `IconFile` with the `download` colour.
  const { Icon = IconFile, colorKey = 'download' } =
    typeIcons.find(({ types }) => types.includes(type)) ?? {};
  return (
    <Icon size={18} stroke={1.75} style={{ color: colors?.[colorKey] ?? 'var(--mantine-color-dimmed)' }} />
  );
}

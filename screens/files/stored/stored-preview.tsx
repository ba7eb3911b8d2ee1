/*
 * Puts a stored document in a preview frame, with buttons to download it, open it in another
 * program and switch between its views. The `view` given by the parent decides which file is read,
 * downloaded and opened; a click on a badge only reports the wanted view through `onView`. The two
 * file actions are linked: when opening is refused because of the file's type, the error notice
 * offers the download instead.
 */
import { Button } from '@mantine/core';
import { IconDownload, IconExternalLink } from '@tabler/icons-react';
import { type ComponentProps, type ReactNode, use } from 'react';
import { useTranslation } from 'react-i18next';
import { isKnownExtension } from '#shared/files/file-types.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, useAction, WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { DocumentPreview } from '../preview/document-preview.tsx';
import { FilePreviewFrame, PreviewButton } from '../preview/preview-frame.tsx';
import { type DocumentView, displayTitle, type StoredDocument, viewsOf } from './stored-document.ts';
import { useDownload } from './use-download.ts';
import { ViewBadges } from './view-badges.tsx';

/**
 * `title` is worked out here and `children` gets another meaning, so both are taken out of the
 * frame's props. The rest is passed on, with `actions` placed after the built-in buttons.
 */
interface Props extends Omit<ComponentProps<typeof FilePreviewFrame>, 'title' | 'children'> {
  document: StoredDocument;
  view: DocumentView;
  onView(view: DocumentView): void;
  patientId: number | null;
  /** Shown in place of the file. */
  children?: ReactNode;
}

/** The preview of a document in the file store of the `WindowDoctor`. */
export function StoredPreview({ document, view, onView, patientId, actions, children, ...frame }: Props) {
  const { t } = useTranslation();
  const { fileId } = view;
  const bytes = fileUrl('read-file', { fileId }, use(WindowDoctor));
  const download = useDownload();
  // Shared by the toolbar button and the fallback button, so both show the same progress. The
  // notice below reuses its `onClick`.
  const downloading = { loading: download.isPending, onClick: () => download.mutate({ fileId }) };
  const downloadLabel = t('historyRowMenu.download', 'Télécharger');
  const open = useAction('open-file-with-system', {
    onError(error) {
      // Only this refusal has the download as a way out; other errors are reported as usual.
      if (!(error instanceof Refusal && error.code === 'file_type_not_opened')) return notifyError(error);
      notifyWithAction(errorText(error), { label: downloadLabel, run: downloading.onClick, color: 'red' });
    },
  });
  const opening = { loading: open.isPending, onClick: () => open.mutate({ fileId }) };
  const openLabel = t('preview.openWithSystem', 'Ouvrir dans un autre programme');
  // `||` also skips empty strings. An XML document without titles gives "" first, then shows its
  // file name, or the badge if it has no name.
  const title = displayTitle(document) || document.name || view.badge;
  return (
    <FilePreviewFrame
      {...frame}
      title={title}
      actions={
        <>
          <PreviewButton icon={IconDownload} label={downloadLabel} {...downloading} />
          <PreviewButton icon={IconExternalLink} label={openLabel} {...opening} />
          {viewsOf(document).length > 1 && <ViewBadges document={document} shown={view} onOpen={onView} />}
          {actions}
        </>
      }
    >
      {children || (
        <DocumentPreview
          {...{ bytes, patientId }}
          name={title}
          type={view.type}
          takesFocus={!frame.footer}
          fallback={
            isKnownExtension(view.type) ? (
              <Button variant="default" {...opening}>
                {openLabel}
              </Button>
            ) : (
              <Button variant="default" {...downloading}>
                {downloadLabel}
              </Button>
            )
          }
        />
      )}
    </FilePreviewFrame>
  );
}

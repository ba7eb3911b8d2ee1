import { Badge } from '@mantine/core';
import { type DocumentView, type StoredDocument, viewsOf } from './stored-document.ts';

interface Props {
  document: StoredDocument;
  shown?: DocumentView;
  onOpen(view: DocumentView): void;
  /** -1 in the rows of a list, which is one tab stop. */
  tabIndex?: number;
}

/** A button for each view of a document. */
export const ViewBadges = ({ document, shown, onOpen, tabIndex }: Props) =>
  viewsOf(document).map((view) => {
    const isShown = shown && shown.fileId === view.fileId && shown.isText === view.isText;
    return (
      <Badge
        key={`${view.fileId} ${view.badge}`}
        component="button"
        type="button"
        color={isShown ? 'petrol' : undefined}
        variant={isShown ? 'filled' : 'light'}
        aria-pressed={isShown}
        tabIndex={tabIndex}
        flex="none"
        style={{ cursor: 'pointer' }}
        onClick={() => onOpen(view)}
      >
        {view.badge}
      </Badge>
    );
  });

/*
 * Lists the stored documents of a patient's history as entries and supplies the actions of each
 * row. `entries` walks the kinds in the order of `documentScreens` and keeps each row together
 * with its kind in `record`. `useActions` gets that pair back and derives from it the form, the
 * dialog or the request that an action needs. An item's `origin` changes how it is copied and
 * where its print context is read.
 */
import i18next, { type TFunction } from 'i18next';
import { isCertificateKind } from '#shared/cns/certificates.ts';
import { type DocumentKind, typeOf } from '#shared/documents/kinds/kinds.ts';
import { canUpdate, type RowOf, type Transmission } from '#shared/documents/pages/row-of.ts';
import type { DocumentRow } from '#shared/records/aggregate.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { useRequest } from '../data/operations.ts';
import { ExplainedError } from '../data/refusals.ts';
import { useOpenForm } from '../record/forms/use-forms.ts';
import type { HistoryItem, HistoryRows, RowActions, RowHost } from '../record/history/history-kind.ts';
import { Slots } from '../shell/extensions.tsx';
import { linesOf } from './history-lines.ts';
import { useIssuerContext } from './issuer-context.ts';
import { documentScreens, screenOf } from './kinds.ts';
import { operationNames } from './operation-names.ts';
import { certificateDialogs } from './transmission-points.ts';

interface StoredDocument {
  kind: DocumentKind;
  row: DocumentRow & Partial<Transmission>;
}

/** The history rows of all record documents. */
export const documentRows: HistoryRows<StoredDocument> = {
  entries: (history, { t }) =>
    documentScreens.flatMap(({ kind, label, category, titleOf }) => {
      const name = t(label.key, label.french);
      // The computed key below files the reference under `unlisted` if the kind's entry in
      // `recordKinds` has an `isUnlisted` member, whatever its value, and under `document`
      // otherwise. An entry thus has exactly one of the two.
      return history[recordKinds[kind].member].map((row: StoredDocument['row']) => ({
        key: `${kind}-${row.id}`,
        date: row.created_at,
        categories: [category],
        title: titleOf?.(typeOf(kind, row)!) ?? name,
        marks: marksOf(row, t),
        isLocked: !canUpdate(row),
        // A function, so that the row's JSON is parsed when the lines are asked for and not while
        // the list is built.
        lines: () => linesOf(kind, row, t),
        ['isUnlisted' in recordKinds[kind] ? 'unlisted' : 'document']: { kind, id: row.id },
        record: { kind, row },
      }));
    }),
  useActions,
};

function useActions(item: HistoryItem<StoredDocument>, host: RowHost): RowActions {
  const {
    record: { kind, row },
    origin,
    author,
  } = item;
  const request = useRequest();
  const readContext = useIssuerContext(item, row.patient_id);
  const openForm = useOpenForm(host.patientId);
  const { displayKey } = screenOf[kind];
  const { id } = row;
  const formType = typeOf(kind, row);
  // Gives undefined instead of a function where the action doesn't apply. `isOffered` may be any
  // value, such as a status or a date, and counts by its truthiness.
  const dialog = (action: 'revoke' | 'check', isOffered: unknown) =>
    isOffered && isCertificateKind(kind)
      ? () =>
          host.openDialog((onClose) => (
            <Slots point={certificateDialogs} props={{ action, kind, row, onClose }} />
          ))
      : undefined;
  return {
    checkCnsTransmission: dialog('check', row.cns_send_status),
    revoke: dialog('revoke', row.sent_at && row.identifiant_externe_document && !row.revoked_at),
    // With an `origin` the row itself is handed over, and the form reads nothing by id. Otherwise
    // the id is enough: without `isUpdate` the form reads that document as the source of a new
    // one.
    copy: () => openForm(displayKey, origin ? { initialData: row, formType } : { id, formType }),
    edit: () => openForm(displayKey, { id, isUpdate: true, formType }),
    async print() {
      const [context, { RecordPrintModal }] = await Promise.all([
        readContext(),
        import('./print/record-print-modal.tsx'),
      ]);
      // No `save` is passed, so the dialog prints the stored row and stores nothing.
      host.openDialog((close) => (
        <RecordPrintModal
          {...{ kind, id, context }}
          row={row as RowOf<DocumentKind>}
          isColleagues={!!(origin ?? author)}
          onDone={close}
          onClose={close}
        />
      ));
    },
    async delete() {
      // The request can succeed without deleting a row. Zero changes must reject, or the caller
      // would take the document for deleted.
      if ((await request(operationNames(kind).remove, { id })).changes) return;
      throw new ExplainedError(
        i18next.t(
          'documentEdit.notDeleted',
          'Le document n’a pas été supprimé : il a été transmis à la CNS ou n’existe plus.',
        ),
      );
    },
  };
}

function marksOf({ sent_at, revoked_at, cns_send_status }: Partial<Transmission>, t: TFunction): string[] {
  // The order decides: a revoked certificate that also has `sent_at` shows only `Annulé`. The send
  // status counts only while both dates are unset.
  if (revoked_at) return [t('cnsTransmission.revoked', 'Annulé')];
  if (sent_at) return [t('cnsTransmission.sent', 'Envoyé')];
  if (!cns_send_status) return [];
  const states = {
    sending: t('cnsTransmission.statusSending', 'Transmission CNS en cours'),
    unknown: t('cnsTransmission.statusUnknown', 'Envoi CNS non confirmé'),
    accepted: t('cnsTransmission.statusAccepted', 'Reçu par la CNS, enregistrement à terminer'),
  };
  return [states[cns_send_status]];
}

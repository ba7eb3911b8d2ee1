/*
 * Sends the withdrawal of a deposited CNS document and turns the outcome into an answer or a
 * refusal. withdrawalOf joins the stored send with the caller's record step, withdraw passes it to
 * sendOnce with the XML of annulation, and settleWithdrawal closes a withdrawal whose outcome the
 * user has found out. The Sendable that they share reads and writes the stored state.
 */
import { utcMoment } from '#shared/dates.ts';
import { element, optional, type Xml } from '#shared/xml/write.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { type DocumentAnswer, readDocumentAnswer } from '../exchange/answers.ts';
import { exchange, type Transport } from '../exchange/exchange.ts';
import { cnsNamespace } from '../exchange/namespaces.ts';
import { type Sendable, sendOnce, settleSend } from '../exchange/send-once.ts';
import { storedSend } from '../exchange/stored-sends.ts';
import { reportFailure } from '../transports.ts';
import { refuseFailure, type StoredAnswer } from './outcomes.ts';

export interface Withdrawal {
  identifiantExterneDocumentAnnule: string;
  identifiantExterneDocumentRemplacant?: string | null;
  motif: string;
}

/** The withdrawal of one deposited document. `record` notes here what the CNS has confirmed. */
export function withdrawalOf<Given extends Withdrawal>(
  here: DoctorData,
  documentId: string,
  patientId: number,
  record: (withdrawal: Given) => void,
): Sendable<Given, StoredAnswer> {
  return {
    ...storedSend<Given, StoredAnswer>(here, 'withdrawal', documentId, patientId),
    // Stands after the spread so that it replaces any complete that storedSend brings.
    complete: ({ payload }) => record(payload),
  };
}

/** Cancels a memoire or revokes a certificate, at most once. Refuses unless the CNS answers yes or no. */
export async function withdraw<Given extends Withdrawal>(
  here: DoctorData,
  transport: Transport,
  name: 'cancel' | 'revoke',
  thing: Sendable<Given, StoredAnswer>,
  withdrawal: Given,
): Promise<DocumentAnswer> {
  const sent = await sendOnce(here, thing, {
    requestId: withdrawal.identifiantExterneDocumentAnnule,
    payload: withdrawal,
    send: async (id, reservation) =>
      (await exchange(transport, name, annulation(id, withdrawal), reservation)).data,
    // With statut true the withdrawal is accepted. With statut null and no errors the CNS has said
    // neither yes nor no, so it stays unknown. Anything else, such as false, or null with an
    // error, is a refusal.
    judge(answer) {
      const { statut, errors } = readDocumentAnswer(answer);
      if (statut) return 'accepted';
      return statut === null && !errors.length ? 'unknown' : 'refused';
    },
  });
  const reportType = name === 'cancel' ? 'econnector-cancel-mh-error' : 'econnector-revoke-document-error';
  switch (sent.outcome) {
    case 'complete':
      // A withdrawal that the user settled may have no stored answer, since settleWithdrawal
      // writes null; its completion then stands for a yes.
      return readDocumentAnswer(sent.send.answer ?? { statut: true });
    // A no from the CNS is returned as an answer and not thrown, so the caller gets its errors.
    case 'refused':
      return readDocumentAnswer(sent.answer);
    case 'failed':
      return refuseFailure(here.doctor, reportType, sent.failure);
    case 'unknown':
      if (sent.failure) reportFailure(here.doctor, reportType, sent.failure);
      return refuse('cns_withdrawal_unconfirmed');
    case 'accepted':
      reportError(sent.error, reportType, here.doctor);
      return refuse('cns_revocation_unrecorded');
  }
}

/** Settles a withdrawal by what the user found at the CNS, also one that earlier versions didn't store. */
export async function settleWithdrawal<Given extends Withdrawal>(
  here: DoctorData,
  thing: Sendable<Given, StoredAnswer>,
  withdrawal: Given,
  isWithdrawn: boolean,
): Promise<void> {
  const id = withdrawal.identifiantExterneDocumentAnnule;
  // Without a stored send there is nothing to settle when the document is not withdrawn. Otherwise
  // a send in state 'unknown' is written first, so that settleSend finds one to complete.
  if (!thing.read()) {
    if (!isWithdrawn) return;
    const lost = { requestId: id, documentId: id, payload: withdrawal, answer: null, sentAt: utcMoment() };
    thing.write({ state: 'unknown', ...lost });
  }
  await settleSend(here, thing, isWithdrawn);
}

/**
 * The type follows from the replacement: 2 when one is given, 1 when it is null, missing or empty.
 */
const annulation = (id: string, withdrawal: Withdrawal): Xml =>
  element(
    'annulation',
    [
      element('identifiantExterneAnnulation', id),
      element('identifiantExterneDocumentAnnule', withdrawal.identifiantExterneDocumentAnnule),
      optional('identifiantExterneDocumentRemplacant', withdrawal.identifiantExterneDocumentRemplacant),
      element('type', withdrawal.identifiantExterneDocumentRemplacant ? 2 : 1),
      element('motif', withdrawal.motif),
    ],
    { xmlns: cnsNamespace('/annulation') },
  );

/** The status of a row of the billing history. */
export type InvoiceListStatus =
  | 'paid'
  | 'pid_not_checked'
  | 'pid_patient_due'
  | 'invoice_not_sent'
  | 'invoice_sent'
  | 'ready_for_rappel1'
  | 'rappel1_sent'
  | 'ready_for_rappel2'
  | 'rappel2_sent'
  | 'ready_for_final'
  | 'tribunal_sent'
  | 'deleted'
  | 'pid_failed'
  | 'Prefacture'
  | 'Devis'
  | 'estimation_sent'
  | 'estimation_converted';

/** The mark that lists show for a status, and its reminder stage. */
export interface StatusMark {
  mark: 'paid' | 'due' | 'not-sent' | 'sent' | 'deleted' | 'failed';
  /** 1 and 2: the reminders; 3: the final notice. */
  stage?: 1 | 2 | 3;
}

/** Estimates and previews have no mark. */
export const statusMarks: Partial<Record<InvoiceListStatus, StatusMark>> = {
  paid: { mark: 'paid' },
  pid_patient_due: { mark: 'due' },
  pid_not_checked: { mark: 'sent' },
  invoice_not_sent: { mark: 'not-sent' },
  invoice_sent: { mark: 'sent' },
  ready_for_rappel1: { mark: 'not-sent', stage: 1 },
  rappel1_sent: { mark: 'sent', stage: 1 },
  ready_for_rappel2: { mark: 'not-sent', stage: 2 },
  rappel2_sent: { mark: 'sent', stage: 2 },
  ready_for_final: { mark: 'not-sent', stage: 3 },
  tribunal_sent: { mark: 'sent', stage: 3 },
  deleted: { mark: 'deleted' },
  pid_failed: { mark: 'failed' },
};

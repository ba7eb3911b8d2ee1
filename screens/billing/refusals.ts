/*
 * Holds the sentences that tell the user why a billing operation was refused. Each entry ties a
 * refusal's code to a translation key and the French text that goes with it. The codes cover
 * invoicing, recipients and payers, payment methods, CNS statements, printing and the
 * nomenclature. Many of the sentences also say what to do next, such as changing the payer first
 * or looking whether the sheet has come out. Nothing is translated here: the entries are plain
 * data, and the language is chosen where they are shown.
 */
import { text } from '../data/text.ts';

/**
 * A property name is the code itself, so its spelling and case count: RECIPIENT_IN_USE and
 * EMPTY_LABEL are upper case, the others lower. Five texts have a gap to be filled when they are
 * translated: `reason` in print_refused, `statement` in invoice_on_statement, `most` in
 * too_many_sheets, `code` in code_taken and `name` in payer_name_taken. With the code 'X1',
 * code_taken reads "Le code X1 existe déjà." A renamed gap must be renamed in the translations and
 * in the values passed to it too. The object has no type annotation, so TypeScript keeps the exact
 * list of codes.
 */
export const refusals = {
  visit_billed: text(
    'invoiceClassicStep2.visitBilled',
    'Ce patient a été facturé entre-temps, dans une autre fenêtre ou à un autre poste.',
  ),
  source_gone: text(
    'invoiceClassicStep2.sourceGone',
    'Ces actes viennent d’une préfacture ou d’un devis qui vient d’être facturé ou supprimé à un autre poste. S’il faut les facturer quand même, saisissez-les à nouveau.',
  ),
  invoice_moved_on: text(
    'invoiceClassicStep2.movedOn',
    'Cette facture a été traitée entre-temps. Corrigez son paiement dans l’historique.',
  ),
  patient_not_found: text('invoiceClassicStep2.patientNotFound', 'Ce patient n’a plus de fiche.'),
  RECIPIENT_IN_USE: text(
    'customInvoicesPage.recipientInUseMsg',
    'Des factures sont adressées à ce destinataire ; il ne peut pas être supprimé.',
  ),
  recipient_not_found: text('customInvoicesPage.recipientNotFound', 'Ce destinataire n’existe plus.'),
  estimate_not_found: text('invoiceDevisPage.estimationNotFound', 'Le devis est introuvable.'),
  statement_not_found: text('cnsRelevesPage.notFound', 'Ce relevé n’existe plus.'),
  period_invalid: text('taxesPage.periodInvalid', 'La fin de la période précède son début.'),
  payer_not_found: text('invoiceClassicStep2.payerNotFound', 'Ce payeur n’existe plus.'),
  payment_method_in_use: text(
    'interfacePage.paymentMethodInUse',
    'Des factures utilisent ce moyen de paiement ; il ne peut pas être supprimé.',
  ),
  printer_missing: text(
    'printers.missing',
    'Imprimante introuvable. Branchez-la, ou choisissez-en une autre.',
  ),
  printer_silent: text(
    'printers.silent',
    'L’imprimante ne répond pas. Regardez si la feuille est sortie avant de réessayer.',
  ),
  printing_not_running: text(
    'printers.notRunning',
    'Le service d’impression de cet ordinateur ne répond pas.',
  ),
  print_refused: text('printers.refused', 'L’imprimante n’a pas accepté le document : {{reason}}'),
  invoice_not_found: text('invoiceHistory.notFound', 'Cette facture n’existe plus.'),
  invoice_paid: text(
    'invoiceHistory.isPaid',
    'Un paiement est déjà noté sur cette facture, et il ne serait plus juste. Retirez-le d’abord.',
  ),
  invoice_sent: text(
    'invoiceHistory.isSent',
    'Cette facture est déjà envoyée : ses actes ne peuvent plus être modifiés.',
  ),
  invoice_changed: text(
    'invoiceHistory.actsChanged',
    'Un collègue vient de modifier ces actes. Fermez, puis reprenez à partir des siens.',
  ),
  invoice_at_cns: text(
    'invoiceHistory.isAtCns',
    'La CNS a déjà reçu ce mémoire : il ne peut plus être modifié.',
  ),
  invoice_on_statement: text(
    'invoiceHistory.isOnStatement',
    'Cette facture figure sur le relevé CNS n° {{statement}} : la CNS la paierait deux fois. Si elle l’a refusée, changez d’abord son payeur.',
  ),
  all_paid: text('invoiceHistory.allPaid', 'Tout a été payé entre-temps : aucun rappel n’est imprimé.'),
  too_many_sheets: text('invoiceHistory.tooMany', 'Choisissez au plus {{most}} factures à la fois.'),
  invoice_is_pid: text('invoiceHistory.isPid', 'Une facture PID ne se corrige pas ici.'),
  nomenclature_unknown: text('refusals.nomenclatureUnknown', 'Cette nomenclature est inconnue.'),
  cns_index_invalid: text('refusals.cnsIndexInvalid', 'Cet indice CNS n’est pas valable.'),
  code_taken: text('refusals.codeTaken', 'Le code {{code}} existe déjà.'),
  code_not_found: text('refusals.codeNotFound', 'Ce code n’existe plus.'),
  template_not_found: text('refusals.templateNotFound', 'Ce modèle n’existe plus.'),
  invoice_without_acts: text('refusals.invoiceWithoutActs', 'Une facture doit contenir au moins un acte.'),
  payment_out_of_range: text(
    'refusals.paymentOutOfRange',
    'Le montant payé ne correspond pas au total de la facture.',
  ),
  request_key_taken: text(
    'refusals.requestKeyTaken',
    'Cette saisie a déjà produit une autre facture. Vérifiez l’historique.',
  ),
  payer_name_taken: text('refusals.payerNameTaken', 'Un payeur s’appelle déjà {{name}}.'),
  payment_method_not_found: text('refusals.paymentMethodNotFound', 'Ce moyen de paiement n’existe plus.'),
  EMPTY_LABEL: text('refusals.emptyLabel', 'Donnez un nom à ce moyen de paiement.'),
  invoice_not_pid: text('refusals.invoiceNotPid', 'Cela ne vaut que pour un paiement direct.'),
  nothing_to_pay: text('refusals.nothingToPay', 'Le patient n’a rien à payer sur cette facture.'),
};

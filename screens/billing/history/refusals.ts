/*
 * Registers the French wording of refusal codes when it is imported. It exports nothing, so an
 * import for its side effect is enough, and without one these words aren't registered.
 */
import { wordRefusals } from '../../ui/refusals.ts';
import { text } from '../../ui/text.ts';

// The keys are the codes themselves and must stay identical to them. {{most}} is a placeholder, so
// the limit isn't written here.
wordRefusals({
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
  too_many_sheets: text('invoiceHistory.tooMany', 'Choisissez au plus {{most}} factures à la fois.'),
  invoice_is_pid: text('invoiceHistory.isPid', 'Une facture PID ne se corrige pas ici.'),
});

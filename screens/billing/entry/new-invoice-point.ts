import { extensionPoint, useExtensions } from '../../shell/extensions.tsx';
import { mayInvoice } from '../../ui/pages/leave-page.ts';

/** The day is that of the visit, today if none is given. */
type OpenInvoice = (patientId?: number, day?: string) => void;

/** How an invoice begins for doctors who bill in another way. For all others the hook returns nothing. */
export const newInvoiceDialogs = extensionPoint<{ useOpen(): OpenInvoice | undefined }>();

/** Opens the doctor's own dialog for a new invoice, if he has one in place of the invoice page. */
export function useNewInvoiceDialog(): OpenInvoice | undefined {
  // The list never changes, so the hooks are called in a fixed order.
  const open = useExtensions(newInvoiceDialogs)
    .map(({ useOpen }) => useOpen())
    .find((each) => each);
  return open && ((patientId, day) => void mayInvoice(patientId).then((may) => may && open(patientId, day)));
}

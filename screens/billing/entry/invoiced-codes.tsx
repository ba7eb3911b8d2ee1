import { Badge } from '@mantine/core';
import type { IcsQueuePatient } from '#shared/agenda/ics-queue.ts';

export function InvoicedCodes({ codes }: { codes: IcsQueuePatient['invoicedCodes'] }) {
  return codes.map(({ code, quantity }) => (
    <Badge key={code} variant="light" color="green" data-testid="ics-queue-code">
      {quantity > 1 ? `${code} ×${quantity}` : code}
    </Badge>
  ));
}

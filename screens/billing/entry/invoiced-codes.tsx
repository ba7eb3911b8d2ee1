import { Badge } from '@mantine/core';
import type { InvoicedCode } from '#shared/agenda/ics-queue.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';

/** An act of another day than its bill is named with it: today's visit may still wait. */
export function InvoicedCodes({ codes }: { codes: InvoicedCode[] }) {
  return codes.map(({ code, quantity, day }) => (
    <Badge key={code} variant="light" color="green" data-testid="ics-queue-code">
      {joined(' · ', quantity > 1 ? `${code} ×${quantity}` : code, printedDay(day).slice(0, 5))}
    </Badge>
  ));
}

/** The invoice that this workstation has asked for a patient, until it knows the answer. */
export interface UnconfirmedInvoice {
  requestKey: string;
  /** The uuids of its acts. */
  acts: string[];
}

/** Remembers such an invoice by the way it is paid, across navigation and restarts. */
export function unconfirmed(
  way: 'invoice' | 'payment',
  doctor: string | undefined,
  patientId: number | undefined,
) {
  const name = `unconfirmed-${way}/${doctor}/${patientId}`;
  return {
    get(): UnconfirmedInvoice | null {
      const [requestKey, ...acts] = localStorage.getItem(name)?.split(' ') ?? [];
      return requestKey ? { requestKey, acts } : null;
    },
    set: (requestKey: string, acts: readonly { uuid: string }[] = []) =>
      localStorage.setItem(name, [requestKey, ...acts.map(({ uuid }) => uuid)].join(' ')),
    clear: () => localStorage.removeItem(name),
  };
}

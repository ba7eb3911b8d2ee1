/*
 * Keeps the choices for a printed day list in the browser's local storage and checks what it reads
 * back against the defaults.
 */
import { useLocalStorage } from '@mantine/hooks';

export const defaultPrintOptions = {
  showPatient: true,
  showBirthDate: false,
  showMatricule: false,
  showPhone: false,
  showAddress: false,
  showReason: false,
  showInternalNotes: false,
  showPatientNotes: false,
  showGaps: false,
  showCheckbox: true,
  compact: false,
};

export type DayAgendaPrintOptions = typeof defaultPrintOptions;

/** What the day list shows. This computer remembers it for each doctor. */
export function usePrintOptions(doctor: string | undefined) {
  // Reads the storage in the first render already, so the defaults don't flash up before the
  // stored choices.
  const [stored, store] = useLocalStorage<Record<string, unknown> | null>({
    key: `zuv:day-agenda-print-options:${doctor ?? '__default__'}`,
    defaultValue: defaultPrintOptions,
    getInitialValueInEffect: false,
  });
  // Unknown names and values that aren't booleans are dropped: `{ showPhone: true, compact: 'yes'
  // }` gives `showPhone` true and `compact` false.
  const options = Object.fromEntries(
    Object.entries(defaultPrintOptions).map(([name, usual]) => [
      name,
      typeof stored?.[name] === 'boolean' ? stored[name] : usual,
    ]),
  ) as DayAgendaPrintOptions;
  return {
    options,
    choose: (name: keyof DayAgendaPrintOptions, isOn: boolean) => store({ ...options, [name]: isOn }),
  };
}

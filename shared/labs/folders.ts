interface Row {
  doctor: string;
  type: string;
  path: string;
  active: boolean;
}

/** A doctor's active "auto" folder replaces his folders of the other types. */
export const isReplacedByAuto = (row: Row, rows: readonly Row[]): boolean =>
  row.type !== 'auto' &&
  rows.some(
    ({ doctor, type, active, path }) => doctor === row.doctor && type === 'auto' && active && path.trim(),
  );

/** The provider codes in a folder's name: "Dr Weber 90-0000-01" holds "90000001". */
export const providerCodesIn = (name: string): string[] =>
  (name.match(/\d+(?:[-.]\d+)*/g) ?? [])
    .flatMap((number) => [number.replace(/\D/g, ''), ...number.split(/\D/)])
    .filter((digits) => digits.length >= 6);

/*
 * Offers the printer and the number of copies as selects that hold no choice of their own. In
 * `PrinterControls`, both values come from the caller's `useFastPrint` result and changes go back
 * through its setters, so the next print uses them. Each select also works alone, with any `value`
 * and `onChange`.
 */
import { Select } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { FormRow } from '../forms/form-row.tsx';
import { DEFAULT_PRINTER, SYSTEM_DIALOG, type useFastPrint } from './fast-print.ts';

/** On which printer, and how many copies. */
export function PrinterControls({ by }: { by: ReturnType<typeof useFastPrint> }) {
  const { printer, copies, setPrinter, setCopies } = by;
  return (
    <FormRow spans={[8, 4]}>
      <PrinterSelect value={printer} onChange={setPrinter} />
      <CopiesSelect value={copies} onChange={setCopies} />
    </FormRow>
  );
}

export function PrinterSelect({
  label,
  usual,
  value,
  onChange,
}: {
  label?: string;
  /** What the choice of no printer in particular stands for, if not for the system's default one. */
  usual?: string;
  value: string;
  onChange(printer: string): void;
}) {
  const { t } = useTranslation();
  // Until the answer arrives, the list holds just the two fixed choices and, if it is neither of
  // them, the current value.
  const installed = useAnswer('get-printers', {}).data ?? [];
  const offered = [
    { value: DEFAULT_PRINTER, label: usual ?? t('printers.default', 'Imprimante par défaut') },
    { value: SYSTEM_DIALOG, label: t('printers.system', 'Choisir à l’impression') },
    ...installed.map(({ name, displayName }) => ({ value: name, label: displayName })),
  ];
  // A chosen printer that isn't found now still gets the paper, so it still shows.
  if (!offered.some((printer) => printer.value === value)) offered.push({ value, label: value });
  return (
    <Select
      label={label ?? t('printers.selectPrinter', 'Imprimante')}
      allowDeselect={false}
      value={value}
      data={offered}
      onChange={(chosen) => onChange(chosen ?? DEFAULT_PRINTER)}
    />
  );
}

export function CopiesSelect({
  value,
  onChange,
  min = 1,
}: {
  value: number;
  onChange(copies: number): void;
  /**
   * The lowest choice; the highest stays 10. With 1 there are 11 - 1 = 10 entries, 1 to 10; with 0
   * there are 11, 0 to 10.
   */
  min?: number;
}) {
  const { t } = useTranslation();
  // The select works with strings, so numbers are converted on the way in and out.
  return (
    <Select
      label={t('printers.copies', 'Exemplaires')}
      allowDeselect={false}
      value={String(value)}
      data={Array.from({ length: 11 - min }, (_, index) => String(min + index))}
      onChange={(chosen) => onChange(Number(chosen ?? min))}
    />
  );
}

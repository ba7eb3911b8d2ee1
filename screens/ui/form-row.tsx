import type { ReactNode } from 'react';
import classes from './form-row.module.css';

/** Fields in one row. `columns` are CSS grid widths, `<FormRow columns="6rem 1fr">`; equal by default. */
export function FormRow({ columns, children }: { columns?: string; children: ReactNode }) {
  return (
    <div className={classes.row} style={{ gridTemplateColumns: columns }}>
      {children}
    </div>
  );
}

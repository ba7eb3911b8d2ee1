import type { ReactNode } from 'react';
import classes from './form-row.module.css';

interface Props {
  /** The fields' widths in twelfths of the row, so that the rows of a form share their edges. Equal by default. */
  spans?: readonly number[];
  children: ReactNode;
}

/** Fields in one row: `<FormRow spans={[2, 10]}>`. */
export function FormRow({ spans, children }: Props) {
  return (
    <div className={classes.row} style={{ gridTemplateColumns: spans?.map(widthOf).join(' ') }}>
      {children}
    </div>
  );
}

/** A span includes the gaps between its columns. */
const widthOf = (span: number): string => `calc((100% + var(--gap)) * ${span} / 12 - var(--gap))`;

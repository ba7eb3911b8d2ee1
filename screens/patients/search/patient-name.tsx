import classes from './patient-name.module.css';

interface Props {
  surname: string | null | undefined;
  /** Begins with the surname, as `fullName` writes it. */
  fullName: string;
  /** The end of `fullName`, which stays longest. */
  firstName?: string | null;
}

/** A patient's name in a table or list, with the surname in bold. */
export function PatientName({ surname, fullName, firstName }: Props) {
  const length = surname?.length ?? 0;
  const end =
    firstName && fullName.endsWith(` ${firstName}`) ? fullName.length - firstName.length - 1 : length;
  return (
    <span className={classes.name}>
      {/* Its beginning stays in any case. */}
      <b style={{ minWidth: `${Math.min(length / 3, 4)}em` }}>{surname}</b>
      {end > length && <span data-birth-name>{fullName.slice(length, end)}</span>}
      <span>{fullName.slice(Math.max(length, end))}</span>
    </span>
  );
}

import { IconChevronRight } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import classes from './doctor-card.module.css';

export function DoctorCards({ label, children }: { label?: string; children: ReactNode }) {
  return (
    <section>
      {label && <h2 className={classes.label}>{label}</h2>}
      <ul className={classes.cards}>{children}</ul>
    </section>
  );
}

interface Props {
  doctor: { codePrestataire: string; name: string };
  hint?: string;
  busy?: boolean;
  autoFocus?: boolean;
  onClick(): void;
}

export function DoctorCard({ doctor, hint, busy, autoFocus, onClick }: Props) {
  return (
    <li>
      {/* biome-ignore lint/a11y/noAutofocus: Enter opens the first account at once */}
      <button type="button" autoFocus={autoFocus} aria-busy={busy} onClick={onClick}>
        <span>
          {doctor.name}
          <small>{[doctor.codePrestataire, hint].filter(Boolean).join(' · ')}</small>
        </span>
        <IconChevronRight size={18} />
      </button>
    </li>
  );
}

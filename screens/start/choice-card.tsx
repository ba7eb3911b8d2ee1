import { IconChevronRight } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { moveFocus } from '../ui/lists/arrow-keys.ts';
import classes from './choice-card.module.css';

/** A list of choices: a click or Enter takes one, and the arrow keys move between them. */
export function ChoiceCards({ label, children }: { label?: string; children: ReactNode }) {
  return (
    <section>
      {label && <h2 className={classes.label}>{label}</h2>}
      <ul className={classes.cards} onKeyDown={moveFocus}>
        {children}
      </ul>
    </section>
  );
}

interface Props {
  title: string;
  hint?: ReactNode;
  face?: ReactNode;
  /** Secondary actions on the card. */
  beside?: ReactNode;
  busy?: boolean;
  autoFocus?: boolean;
  /** -1 where only the arrow keys lead. */
  tabIndex?: number;
  onFocus?(): void;
  onClick(): void;
}

export function ChoiceCard({ title, hint, face, beside, busy, ...button }: Props) {
  return (
    <li>
      <button type="button" className={classes.card} aria-busy={busy} {...button}>
        {face}
        <span>
          {title}
          {hint && <small>{hint}</small>}
        </span>
        <IconChevronRight size={18} />
      </button>
      {beside}
    </li>
  );
}

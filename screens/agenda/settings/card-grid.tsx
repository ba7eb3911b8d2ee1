import { UnstyledButton } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import classes from './settings.module.css';

/** One to three cards in a row, and a last, dashed one that adds another. */
export function CardGrid({ add, onAdd, children }: { add: string; onAdd(): void; children: ReactNode }) {
  return (
    <div className={classes.cards}>
      {children}
      <UnstyledButton className={classes.add} onClick={onAdd}>
        <IconPlus size={20} />
        {add}
      </UnstyledButton>
    </div>
  );
}

/*
 * Draws two versions of a text as paired cells, each with the HTML tag of its kind, and provides
 * the function that cuts a text into lines.
 */
import { pairDiffRows } from '#shared/records/side-by-side.ts';
import classes from './fixed-data.module.css';

const tags = { removed: 'del', added: 'ins', unchanged: 'span', empty: 'span' } as const;

/** Two versions of a text side by side, the earlier one on the left. */
export function TextDiff({ before, after }: { before: readonly string[]; after: readonly string[] }) {
  return (
    <div className={classes.diff}>
      {pairDiffRows(before, after)
        .flat()
        .map(({ text, kind }, index) => {
          const Cell = tags[kind];
          return (
            <Cell key={index} data-kind={kind}>
              {text}
            </Cell>
          );
        })}
    </div>
  );
}

/**
 * Null and empty text give no lines, where a bare split would give one empty line.
 */
export const linesOf = (text: string | null): string[] => (text ? text.split('\n') : []);

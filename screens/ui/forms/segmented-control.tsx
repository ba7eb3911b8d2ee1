/*
 * Draws a row of native radio buttons with the library's class names, without rendering the
 * library's component. The parent holds the choice: a click only reports a value through
 * `onChange`, and the mark moves once that comes back as `value`.
 */
import { Box, type BoxProps, SegmentedControl as FromLibrary } from '@mantine/core';
import { type ReactNode, useId } from 'react';
import own from './segmented-control.module.css';

/**
 * A bare value is its own label: 5 reads as `{ value: 5, label: 5 }`.
 */
type Choice<Value> = Value | { value: Value; label: ReactNode };

interface Props<Value> extends BoxProps {
  data: readonly Choice<Value>[];
  value: Value;
  onChange?: (value: Value) => void;
  size?: 'xs';
  fullWidth?: boolean;
  disabled?: boolean;
  /**
   * Unlike `disabled`, it leaves the radios focusable, but a click reports nothing and the choice
   * stays.
   */
  readOnly?: boolean;
  'aria-label'?: string;
}

const { classes } = FromLibrary;

/**
 * A few choices in one row. It looks like the library's control, which lays out the whole page several times as it
 * appears, only to measure where to draw the mark of the choice.
 */
export function SegmentedControl<Value extends string | number>(props: Props<Value>) {
  const { data, value, onChange, size, fullWidth, disabled, readOnly, className, ...others } = props;
  // As the shared `name` it makes the radios one group for the arrow keys, apart from other
  // controls on the page. It also begins each radio's id, so the values in `data` must differ.
  const id = useId();
  return (
    <Box
      role="radiogroup"
      className={[classes.root, own.root, className].join(' ')}
      mod={{ size, 'full-width': fullWidth, 'with-items-borders': true }}
      {...others}
    >
      {data.map((item) => {
        const choice = typeof item === 'object' ? item : { value: item, label: item };
        // Compared strictly: 1 doesn't match "1", and with no match no choice is marked.
        const isActive = choice.value === value;
        return (
          <div key={choice.value} className={classes.control} data-active={isActive || undefined}>
            <input
              type="radio"
              className={classes.input}
              data-focus-ring="auto"
              name={id}
              id={`${id}-${choice.value}`}
              value={choice.value}
              checked={isActive}
              disabled={disabled}
              onChange={() => !readOnly && onChange?.(choice.value)}
            />
            <label
              className={classes.label}
              data-active={(isActive && !disabled) || undefined}
              data-disabled={disabled || undefined}
              data-read-only={readOnly || undefined}
              htmlFor={`${id}-${choice.value}`}
            >
              <span className={classes.innerLabel}>{choice.label}</span>
            </label>
          </div>
        );
      })}
    </Box>
  );
}

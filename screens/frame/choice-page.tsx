/*
 * Shows one question as a form of radio buttons, with a button to go on and, if wanted, a second
 * way out. It keeps no state: the caller holds the choice, gets each change through onChoose and
 * does the work in onNext.
 */
import { Button, Group, Title } from '@mantine/core';
import { type FormEvent, useId } from 'react';
import classes from './choice-page.module.css';

interface Props<Value extends string> {
  question: string;
  options: readonly { value: Value; label: string; hint?: string }[];
  chosen: Value | null;
  /**
   * NoInfer keeps this callback from widening Value, which is inferred from the options and the
   * choice.
   */
  onChoose(value: NoInfer<Value>): void;
  next: string;
  onNext(): void;
  waiting: boolean;
  /** Another way than on to the next question. */
  aside?: { label: string; onClick(): void };
}

/** One question of the first start: the arrow keys choose, Enter goes on. */
export function ChoicePage<Value extends string>(props: Props<Value>) {
  const { question, options, chosen, onChoose, next, onNext, waiting, aside } = props;
  const title = useId();
  // Enter submits the form as the button does, so a missing choice or a request still running is
  // checked here too.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (chosen && !waiting) onNext();
  };
  // The generated id both names the group for screen readers and ties the radios together. Without
  // a choice the first radio gets the focus but isn't checked.
  return (
    <form onSubmit={submit}>
      <Title order={1} id={title}>
        {question}
      </Title>
      <div role="radiogroup" aria-labelledby={title} className={classes.options}>
        {options.map(({ value, label, hint }, index) => (
          <label key={value}>
            <input
              type="radio"
              name={title}
              checked={value === chosen}
              // biome-ignore lint/a11y/noAutofocus: the page is this one question
              autoFocus={chosen ? value === chosen : index === 0}
              onChange={() => onChoose(value)}
            />
            <span>
              {label}
              {hint && <small>{hint}</small>}
            </span>
          </label>
        ))}
      </div>
      <Group justify={aside ? 'space-between' : 'end'}>
        {aside && (
          <Button variant="default" onClick={aside.onClick}>
            {aside.label}
          </Button>
        )}
        <Button type="submit" disabled={!chosen} loading={waiting}>
          {next}
        </Button>
      </Group>
    </form>
  );
}

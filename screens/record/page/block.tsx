import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import classes from './block.module.css';

interface Props extends Omit<ComponentProps<'div'>, 'title'> {
  title: string;
  titleColor?: string;
  /** The id of the block's input, which a click on the title focuses. */
  inputId?: string;
  /** Status marks and small buttons, at the right of the title. */
  actions?: ReactNode;
}

/** A block of the record: a title over content that scrolls in the height that the layout gives it. */
export function Block({ title, titleColor, inputId, actions, children, ...rest }: Props) {
  const titleProps = { className: classes.title, style: { '--title': titleColor } as CSSProperties };
  return (
    <div className={classes.block} {...rest}>
      {inputId ? (
        <label {...titleProps} htmlFor={inputId}>
          {title}
        </label>
      ) : (
        <h2 {...titleProps}>{title}</h2>
      )}
      <div className={classes.content}>{children}</div>
      {/* After the content, so that Tab reaches the field first. */}
      <div className={classes.actions}>{actions}</div>
    </div>
  );
}

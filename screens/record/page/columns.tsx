/*
 * Turns a patient's layout into a row of flexible columns, each a stack of blocks. Items are first
 * matched with the registered blocks, columns left without any are dropped, and columnsBesideForms
 * may then narrow the choice while form panels take up width. What remains keeps its index from
 * the layout, because the resize handles, the data attributes and the place given to each block
 * refer to the layout and not to the drawn position. The width is measured after a first pass,
 * which draws every filled column.
 */
import { Fragment, memo, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  isHealthParametersItem,
  type LayoutColumn,
  type LayoutItem,
  type PatientLayout,
} from '#shared/records/layout/layout.ts';
import { SlotContent, useExtensions } from '../../shell/extensions.tsx';
import { DraftStatus } from '../consultation/save-visit.tsx';
import { type BlockContext, type RecordBlock, recordBlocks, shownBlock } from '../extension-points.ts';
import { FormActions } from '../forms/form-actions.tsx';
import { FormsPanel } from '../forms/forms-panel.tsx';
import { usePanelsWidth } from '../forms/use-forms.ts';
import { BlockResizeHandles, ColumnResizeHandle } from '../layout/resize-handles.tsx';
import classes from './columns.module.css';
import { columnsBesideForms } from './shown-columns.ts';

interface Props extends BlockContext {
  patientId: number;
  layout: PatientLayout;
}

/**
 * Stands in for a missing useHasContent, so a block without that hook counts as having content.
 */
const always = () => true;

/**
 * Draws a layout. An item without a block takes no room, and neither does a column of such items. While forms are open,
 * the columns at the side make room for them.
 */
export const Columns = memo(function Columns({ patientId, layout, ...context }: Props) {
  const { t } = useTranslation();
  const registered = useExtensions(recordBlocks);
  // The list never changes, so neither does the order of the hooks.
  const blocks = registered.filter(({ useHasContent = always }) => useHasContent(patientId));
  // The index is noted before empty columns go: if the first of three is empty, the others are
  // still 1 and 2.
  const filled = layout.columns
    .map((column, index) => ({ column, index, shown: shownItems(column, blocks, context) }))
    .filter(({ shown }) => shown.length > 0);
  // Looks through all items of a filled column, also those that aren't drawn, so a hidden history
  // still marks its column.
  const holding = (component: string) =>
    filled.find(({ column }) => column.items.some((item) => item.component === component));
  // Unlike the search above, this one needs a consultation field that is really drawn.
  const visitColumn = filled.find(({ shown }) => shown.some(isOfVisit))?.column;
  // The forms open beside the composer, else beside the history list, else beside the first filled
  // column. With no filled column this is undefined, and no panel is drawn.
  const formsColumn = (holding('historyComposer') ?? holding('historyList') ?? filled[0])?.index;
  const panelsWidth = usePanelsWidth(patientId);
  const { ref, width } = useWidth(panelsWidth > 0);
  // A width of 0 means that nothing has been measured yet, so all filled columns stay. With 1200
  // measured and 500 taken by the panels, 700 is passed on.
  const columns =
    width && panelsWidth
      ? columnsBesideForms(
          filled,
          width - panelsWidth,
          ({ column, index }) => column === visitColumn || index === formsColumn,
        )
      : filled;
  return (
    <div ref={ref} className={classes.row}>
      {columns.map(({ column, index: columnIndex, shown }, position) => (
        <Fragment key={columnIndex}>
          <div
            className={classes.column}
            style={{ flex: column.unit === 'px' ? `0 1 ${column.width}px` : `${column.width} 1 0` }}
            data-layout-column={columnIndex}
          >
            <div className={classes.stack}>
              {shown.map(({ item, index, block }, at) => {
                // Compares with the drawn neighbour above, so a hidden item in between doesn't
                // split a group. Of three fixed data items in a row, the first starts the group
                // and the other two are joined.
                const isJoined = block.isGrouped && shown[at - 1]?.block === block;
                // True for just the first consultation field of the visit column, so the draft's
                // status appears once in the record.
                const holdsDraft = column === visitColumn && at === shown.findIndex(isOfVisit);
                // A grouped item that stands alone gets no caption, except the one that holds the
                // draft, whose status has its place there.
                const startsGroup =
                  block.isGrouped && !isJoined && (holdsDraft || shown[at + 1]?.block === block);
                return (
                  <Fragment key={index}>
                    {startsGroup && (
                      <div className={classes.caption}>
                        <h2>{t(block.label.key, block.label.french)}</h2>
                        {holdsDraft && <DraftStatus patientId={patientId} />}
                      </div>
                    )}
                    <section
                      ref={block.isPinned?.(item) ? reserveRoom : undefined}
                      className={classes.item}
                      style={{ flex: flexOf(item) }}
                      data-layout-items={index}
                      data-demo={item.component}
                      data-grows={block.isGrouped ? item.unit : undefined}
                      data-joined={isJoined || startsGroup ? '' : undefined}
                      data-pinned={block.isPinned?.(item) ? '' : undefined}
                    >
                      <BlockContent {...{ patientId, item, block, index }} column={columnIndex} />
                    </section>
                  </Fragment>
                );
              })}
              {columnIndex === formsColumn && <FormActions patientId={patientId} />}
              <BlockResizeHandles layout={layout} column={columnIndex} />
            </div>
            {position < columns.length - 1 && <ColumnResizeHandle layout={layout} column={columnIndex} />}
          </div>
          {columnIndex === formsColumn && <FormsPanel patientId={patientId} />}
        </Fragment>
      ))}
    </div>
  );
});

/** Without it, Tab would reach what lies behind a pinned block. */
function reserveRoom(pinned: HTMLElement | null) {
  // The parent is the stack, as fragments leave no element between it and the section.
  const column = pinned?.parentElement;
  if (!column) return;
  const observer = new ResizeObserver(() =>
    column.style.setProperty('--pinned-height', `${pinned.offsetHeight}px`),
  );
  observer.observe(pinned);
  // React calls this when the section goes away. As reserveRoom is defined outside the component,
  // its identity is stable and a redraw doesn't attach the observer again.
  return () => observer.disconnect();
}

/** Measures an element only while somebody needs its width, which draws the record a second time. */
function useWidth(isNeeded: boolean) {
  const ref = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const element = ref.current;
    // When the need ends, the last width stays in the state. Columns ignores it as long as the
    // panels' width is 0.
    if (!element || !isNeeded) return;
    const measure = () => setWidth(element.offsetWidth);
    // Before the first paint, so that no column shows up only to leave.
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [isNeeded]);
  return { ref, width };
}

interface BlockContentProps {
  patientId: number;
  block: RecordBlock;
  item: LayoutItem;
  column: number;
  index: number;
}

/**
 * The column and index come in as plain numbers, and the place object is built inside. Built by
 * the parent, it would be new at each drawing and defeat memo.
 */
const BlockContent = memo(function BlockContent({
  patientId,
  block,
  item,
  column,
  index,
}: BlockContentProps) {
  return <SlotContent slot={block} props={{ patientId, item, place: { column, index } }} />;
});

const isOfVisit = ({ item }: { item: LayoutItem }) => item.component === 'consultationData';

/**
 * Health parameters keep their natural height whatever the layout says. An item of 300 px gives "0
 * 1 300px", and a share of 0.5 gives "50 1 0".
 */
function flexOf(item: LayoutItem): string {
  if (isHealthParametersItem(item)) return 'none';
  // A fixed height gives way only where the column would otherwise scroll a field out of sight.
  if (item.unit === 'px') return `0 1 ${item.height}px`;
  // Shares under 1 in all would leave part of the column empty.
  return `${item.height * 100} 1 0`;
}

/**
 * Pairs each item with its block and its index in the layout. Items without a block vanish, but
 * those after them keep their index, which BlockContent passes on as the place.
 */
function shownItems(column: LayoutColumn, blocks: readonly RecordBlock[], context: BlockContext) {
  return column.items.flatMap((item, index) => {
    const block = shownBlock(item, blocks, context);
    return block ? { item, index, block } : [];
  });
}

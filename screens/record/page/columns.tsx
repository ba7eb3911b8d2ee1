import { memo } from 'react';
import {
  flexShare,
  type LayoutColumn,
  type LayoutItem,
  type PatientLayout,
} from '#shared/records/layout/layout.ts';
import { SlotContent, useExtensions } from '../../shell/extensions.tsx';
import { type BlockContext, type RecordBlock, recordBlocks } from '../extension-points.ts';
import { BlockResizeHandles, ColumnResizeHandle } from '../layout/resize-handles.tsx';
import classes from './columns.module.css';

interface Props extends BlockContext {
  patientId: number;
  layout: PatientLayout;
}

/** Draws a layout. An item without a block takes no room, and neither does a column of such items. */
export const Columns = memo(function Columns({ patientId, layout, ...context }: Props) {
  const blocks = useExtensions(recordBlocks);
  const columns = layout.columns
    .map((column, index) => ({ column, index, shown: shownItems(column, blocks, context) }))
    .filter(({ shown }) => shown.length > 0);
  return (
    <div className={classes.row}>
      {columns.map(({ column, index: columnIndex, shown }, position) => (
        <div
          key={columnIndex}
          className={classes.column}
          style={{ flex: column.unit === 'px' ? `0 1 ${column.width}px` : `${column.width} 1 0` }}
          data-layout-column={columnIndex}
        >
          <div className={classes.stack}>
            {shown.map(({ item, index, block }, at) => (
              <section
                key={index}
                className={classes.item}
                style={{ flex: item.unit === 'px' ? `0 0 ${item.height}px` : flexOf(item) }}
                data-layout-items={index}
                data-joined={block.isGrouped && shown[at - 1]?.block === block ? '' : undefined}
              >
                <SlotContent
                  slot={block}
                  props={{ patientId, item, place: { column: columnIndex, index } }}
                />
              </section>
            ))}
            <BlockResizeHandles layout={layout} column={columnIndex} />
          </div>
          {position < columns.length - 1 && <ColumnResizeHandle layout={layout} column={columnIndex} />}
        </div>
      ))}
    </div>
  );
});

const flexOf = (item: LayoutItem): string => (flexShare(item) > 0 ? `${flexShare(item)} 1 0` : 'none');

function shownItems(column: LayoutColumn, blocks: readonly RecordBlock[], context: BlockContext) {
  return column.items.flatMap((item, index) => {
    const block = blocks.find(({ component }) => component === item.component);
    return block && (block.isShown?.(item, context) ?? true) ? { item, index, block } : [];
  });
}

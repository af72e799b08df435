import { RemoveReason } from "#client/records/remove_reason.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Lines side by side: a container holds the columns, a column its lines. */
export interface Columns {
  /** With everything in it. What stands in the last column takes the place of the container. */
  deleteColumn(): Promise<void>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Columns {}
}

const { EDITOR_REMOVE_COLUMN } = RemoveReason;

defineZibMethods<Columns>(
  { write: ["deleteColumn"] },
  {
    async deleteColumn() {
      const container = await this.parentZibAsync();
      // A large one goes when the user has agreed. The others stay as they are until then.
      if (!(await this.remove(EDITOR_REMOVE_COLUMN)) || !container) return;
      const columns = await container.childrenZibAsync();
      if (columns.length > 1) return;
      if (columns[0]) await putLinesInPlaceOf(container, columns[0]);
      // A refused move leaves lines behind.
      const isDone = !columns[0] || (await columns[0].childrenZibAsync()).length === 0;
      if (isDone) await container.remove(EDITOR_REMOVE_COLUMN);
    },
  },
);

async function putLinesInPlaceOf(container: ZibObject, column: ZibObject): Promise<void> {
  const [first, ...extraFollowingSiblings] = await column.childrenZibAsync();
  await first?.setParent(await container.parentZibAsync(), container.positionAmongSiblings(), {
    extraFollowingSiblings,
  });
}

/*
 * Lists the lines below a template in a popup, where writers can drag them into another order. A
 * drop changes no state of the component: it adds a write to the outline, and the list is read
 * reactively from the template's children.
 */
import { type PointerEvent, type ReactElement, useRef } from "react";
import { moveOption } from "#client/model/tables/table_options.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import { ZibTextView } from "../../note_views/zib_text_view.tsx";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { dragRow } from "../pointer/drag_row.ts";
import { isLine } from "./hidden_children.ts";

interface TemplateFieldsProps {
  template: ZibObject;
  outline: HierarchyEditorTreeController;
  anchor: Element;
  onClose(): void;
}

/** All that notes get from a template, to be put in order. */
export function TemplateFields({ template, outline, anchor, onClose }: TemplateFieldsProps): ReactElement {
  // Filled by the time a drag can start, because the handles are rendered inside this element.
  const list = useRef<HTMLDivElement>(null);
  // Children that isLine turns down are neither shown nor counted, so a template may have children
  // and still say "No fields".
  const fields = useReactive(() => template.childrenZibAsyncReactive().filter(isLine), [template], "TemplateFields");
  const drag = (event: PointerEvent, field: ZibObject) =>
    dragRow(event.nativeEvent, list.current!, async (targetId) => {
      // The drop yields only an id, so the note is fetched by it, from the collection of the
      // template's owner. It may be gone by then.
      const target = await getZibCollection(template.owner).findOneAsync(targetId);
      // A field dropped on itself stays where it is, without an empty entry among the writes.
      if (target && target._id !== field._id)
        await outline.writes.add("moveTemplateField", () => moveOption(field, target));
    });
  return (
    <Popup anchor={anchor} onClose={onClose} placement="bottom-end" aria-label={translate("Fields of the template")}>
      <div ref={list} className="max-h-80 w-80 max-w-full overflow-y-auto p-1.5">
        {fields.length === 0 && <p className="px-2 py-1.5 zq-clr-content-tertiary">{translate("No fields")}</p>}
        {fields.map((field) => (
          <div key={field._id} data-option={field._id} className="outline-template-field">
            {!outline.readOnly && (
              <Tooltip label={translate("Drag to reorder")}>
                <span className="outline-template-field-handle" onPointerDown={(event) => drag(event, field)} />
              </Tooltip>
            )}
            <ZibTextView zib={field} />
          </div>
        ))}
      </div>
    </Popup>
  );
}

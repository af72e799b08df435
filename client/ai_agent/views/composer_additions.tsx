/*
 * Shows what will go with the next message and offers the ways to add more. The quote, the
 * attached notes and the images all live in the controller: AddedThings reads them and gives each
 * a button that takes it away, while AttachMenu and addFiles put new ones in. Files are sorted by
 * type, so images are added directly and others are first made into documents, which are then
 * attached by id. The composer calls addFiles for dropped files too.
 */
import { type ReactElement, useRef } from "react";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { FileInput } from "#client/ui/controls/file_input.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { Env } from "#libs/shared/env.ts";
import type { AIAgentController } from "../controller/agent_controller.ts";
import { NoteName } from "./note_link.tsx";

/** What goes with the next message beside its words: selected text, notes, images. */
export function AddedThings({ controller }: { controller: AIAgentController }): ReactElement | null {
  const { quote, attached, images } = useReactive(
    () => ({
      quote: controller.quotedSelection.get(),
      attached: controller.attachedZibIds.get(),
      images: controller.images.all.get(),
    }),
    [],
    "agentAddedThings",
  );
  // The quote is compared with undefined, since that is the value its remove button sets. With
  // nothing added no wrapper is drawn, so its padding takes no room above the field.
  if (quote === undefined && attached.length === 0 && images.length === 0) return null;
  return (
    <div className="flex flex-col gap-2 px-3 pt-3 text-ui zq-clr-content-secondary">
      {quote !== undefined && (
        <div className="flex items-start gap-2 border-s-2 ps-2">
          <span className="line-clamp-3 min-w-0 flex-1">{quote}</span>
          <Remove label={translate("Without these words")} onClick={() => controller.quotedSelection.set(undefined)} />
        </div>
      )}
      {attached.length > 0 && (
        <div className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate">
            {attached.length === 1 ? (
              <NoteName zibId={attached[0]!} />
            ) : (
              translate("About {{numZibs,number}} selected bullets", { numZibs: attached.length })
            )}
          </span>
          <Remove label={translate("Without these bullets")} onClick={() => controller.attachedZibIds.set([])} />
        </div>
      )}
      {images.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {images.map((image) => (
            <div key={image.id} className="relative">
              <img src={image.preview} alt="" className="size-14 rounded-sm border object-cover" />
              <span className="absolute -end-2 -top-2 rounded-full zq-clr-background-elevated shadow-10">
                <Remove label={translate("Without this image")} onClick={() => controller.images.remove(image)} />
              </span>
            </div>
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * The cross looks the same for words, notes and images, so the label has to say what is taken
 * away.
 */
const Remove = (props: { label: string; onClick(): void }) => <IconButton size="small" icon={CloseIcon} {...props} />;

export function AttachMenu({ controller }: { controller: AIAgentController }): ReactElement {
  // The menu options click these inputs through their refs. The inputs stand beside the menu and
  // not inside it, so they do not depend on the menu being open while the user chooses a file.
  const files = useRef<HTMLInputElement>(null);
  const images = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLSpanElement>(null);
  const chooseDocument = async () => {
    // Measured before the wait, while the button is surely mounted because the option was just
    // chosen from its menu. The search is placed by this rectangle. If it ends without a choice,
    // nothing is attached.
    const anchor = button.current!.getBoundingClientRect();
    const chosen = await askForNote(translate("Search for a document"), anchor);
    if (chosen) controller.attach([chosen]);
  };
  return (
    <span ref={button}>
      <Menu
        placement="top-start"
        options={[
          // Elsewhere an image is pasted or dropped.
          ...(Env.mobile.isPhoneOrTablet
            ? [{ label: translate("Attach image"), action: () => images.current?.click() }]
            : []),
          { label: translate("Upload New File"), action: () => files.current?.click() },
          { label: translate("Add Kessaro Document"), action: () => void chooseDocument() },
        ]}
      >
        <IconButton icon={PlusIcon} label={translate("Add something")} />
      </Menu>
      <FileInput ref={files} onFiles={(chosen) => void addFiles(controller, chosen)} />
      <FileInput ref={images} accept="image/*" onFiles={(chosen) => controller.images.add(chosen)} />
    </span>
  );
}

/** Images are for this message only. Of others, such as PDFs, a document is made, which stays. */
export async function addFiles(controller: AIAgentController, files: readonly File[]): Promise<void> {
  // The type is what the browser reports and can be empty for a kind it does not know. Such a file
  // counts as no image and goes the way of the documents.
  const isImage = ({ type }: File) => type.startsWith("image/");
  // Images come first and without waiting, so they need not wait for a document that takes long to
  // import.
  controller.images.add(files.filter(isImage));
  // One file after another, so documents are attached in the order given. The try stands inside
  // the loop: if the second of three files fails, a toast tells of it and the third is still
  // imported.
  for (const file of files.filter((each) => !isImage(each))) {
    try {
      const kind = importedFileKinds.of(file);
      // Thrown only to reach the catch below, which shows the message in the same way as a failed
      // import.
      if (!kind) throw new Error(translate("Files like “{{name}}” can't be imported.", { name: file.name }));
      const document = await kind.makeSource(file);
      // An import may end without a document. Then nothing is attached and no error is shown.
      if (document) controller.attach([document._id]);
    } catch (error) {
      toast.error(error instanceof Error ? error.message : translate("This file could not be added."));
    }
  }
}

/*
 * Builds one settings group with three rows about images: a choice between two places for an
 * image, and two switches. Each row carries the setting it changes together with its translated
 * texts. The texts are translated while the function runs, so a call gives them as they are at
 * that moment.
 */
import { translate } from "#client/runtime/translate.ts";
import { choice, type SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { imageReading } from "../line/needs.ts";
import { imageArchive } from "./image_archive.ts";
import { enableInternetImageSearch, labsImageToTextMenuOnPaste, rightFloatingImageMode } from "./image_element.ts";

export function imageSettings(): SettingsGroup[] {
  return [
    {
      key: "images",
      title: translate("Images"),
      options: [
        choice({
          title: translate("Images beside a line"),
          description: translate("In a narrow window they stand at the end of the line."),
          keywords: translate("picture right side margin gutter"),
          setting: rightFloatingImageMode,
          // While nothing is stored this gives "inline", so that one of the two values below is
          // always the current one.
          valueReactive: () => rightFloatingImageMode.get() ?? "inline",
          values: [
            { value: "inline", label: translate("In the line") },
            { value: "gutter", label: translate("In the margin") },
          ],
        }),
        {
          kind: "switch",
          title: translate("Image search"),
          description: translate("The words that you search for are sent to {{archive}}.", {
            archive: imageArchive.name,
          }),
          keywords: translate("picture web internet online find"),
          setting: enableInternetImageSearch,
        },
        {
          kind: "switch",
          title: translate("Text of pasted images"),
          description: translate("When you paste an image, an AI offers to write down what it says."),
          keywords: translate("ocr picture read words convert"),
          // Being a function, it asks for the AI features when it is called, not when the group is
          // built.
          isShown: () => imageReading().enableAIFeatures(),
          setting: labsImageToTextMenuOnPaste,
          // Only a stored true counts as on; an unset value reads as off.
          valueReactive: () => labsImageToTextMenuOnPaste.get() === true,
        },
      ],
    },
  ];
}

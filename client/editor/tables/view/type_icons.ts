/*
 * Gives the icon that stands for a column's type. A fixed table pairs types with icons, and the
 * exported function looks a type up in it, using the plain text icon where the table has no entry.
 */
import { FieldType } from "#client/records/stored_codes.ts";
import {
  AaIcon,
  CalendarAltIcon,
  CircleIcon,
  ClockIcon,
  ColTypeCheckboxIcon,
  ColTypeTextIcon,
  ImageTwoIcon,
  LinkSourceIcon,
  NumberIcon,
  TagIcon,
  WaveformIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

/**
 * `Record` over the enum makes the type check fail when a new field type has no icon here.
 */
const icons: Readonly<Record<FieldType, Icon>> = {
  [FieldType.TITLE]: AaIcon,
  [FieldType.TEXT]: ColTypeTextIcon,
  [FieldType.IMPLICIT_TEXT]: ColTypeTextIcon,
  [FieldType.DEFINITION]: ColTypeTextIcon,
  [FieldType.NUMBER]: NumberIcon,
  [FieldType.CHECKBOX]: ColTypeCheckboxIcon,
  [FieldType.SINGLE_SELECT]: CircleIcon,
  [FieldType.MULTI_SELECT]: TagIcon,
  [FieldType.DATE]: CalendarAltIcon,
  [FieldType.IMAGE]: ImageTwoIcon,
  [FieldType.AUDIO]: WaveformIcon,
  [FieldType.URL]: LinkSourceIcon,
  [FieldType.CREATED_AT]: ClockIcon,
  [FieldType.LAST_UPDATED]: ClockIcon,
};

/** What a column holds, in its header and where its type is chosen. */
export const iconOfType = (type: FieldType): Icon => icons[type] ?? ColTypeTextIcon;

const KIND = "widget";
/** Stands in addresses as it is, and in no name of a plugin or a widget. */
const SEPARATOR = "'";

export interface PaneWidgetName {
  pluginId: string;
  fileName: string;
}

/** The prefix of a pane that shows a widget beside a document: it stands in addresses, and in the tabs that are stored. */
export const toPanePrefix = ({ pluginId, fileName }: PaneWidgetName): string =>
  [KIND, pluginId, ...fileName.split("/")].join(SEPARATOR);

export const isPanePrefix = (prefix: string | undefined): boolean => prefix?.split(SEPARATOR, 1)[0] === KIND;

/** An address may have been written by hand. */
export function fromPanePrefix(prefix = ""): Partial<PaneWidgetName> {
  const [, pluginId, ...fileName] = prefix.split(SEPARATOR);
  return { pluginId, fileName: fileName.join("/") };
}

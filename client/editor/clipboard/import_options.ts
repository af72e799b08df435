import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** What is known about the program that a text comes from, and about the notes that were made of it so far. */
export interface ImportOptions {
  /** In this dialect "[[Name|words]]" shows the words. */
  MarkdownDialect?: "OBSIDIAN";
  /** Tables stay tables. Without it each row is a line, for whoever wants nothing but lines. */
  hasTables?: boolean;
  /** Names are looked up here first. */
  ReferenceTextToZibDict?: ReadonlyMap<string, readonly ZibObject[]>;
  /** Notes that are made only because a text names them get a tag that says so. */
  TagWithStub?: boolean;
  /** The note below which tags of one word are made. */
  AssignTagParent?: string;
  /** "@word" is a tag. */
  TagsFromSingleWordTagsWithSingleAtSign?: boolean;
  /** Names of files end with an id, and links name the files of other pages. */
  NotionMode?: boolean;
  /** Documents that are made for files show no bullets. */
  NoBulletMode?: boolean;
  fileNameToZib?: ReadonlyMap<string, ZibObject>;
}

/** What is either so or not with a Zib, as bits of `ZibKind.marks`. Snapshots hold them: never change or reuse one. */
export const ZibMark = {
  COLLAPSED: 1,
  NEED_TO_LEARN: 2,
  NOT_SHOWN_IN_EDITOR: 4,
  SIMPLE_TABLE: 8,
  FOLDER_OPEN: 16,
  /** It names a scheduler of its own. */
  HAS_SCHEDULER: 32,
  /** A portal that a search portal made for one group of its results. */
  TRANSIENT_PORTAL: 64,
  /** Stands for the value of a powerup's slot in the older format. */
  POWERUP_PROPERTY: 128,
  /** Neither key nor value hold anything. */
  EMPTY: 256,
  /** The key is one reference and nothing else: the Zib holds the value of that property. */
  KEY_IS_ONE_REFERENCE: 512,
  SKIP_LEARNING: 1024,
  REPRESENTS_POWERUP_SLOT: 2048,
  COLLAPSED_PORTAL: 4096,
} as const;

/**
 * Everything about a Zib that takes few values. A million Zibs share some hundreds of kinds, so that a node stores one
 * number for all of it, and a question about kinds is answered once for each.
 */
export interface ZibKind {
  type: number;
  portalType: number;
  /** Its `PortalHiddenState` in its own document. */
  hiddenState: number;
  viewType: number;
  embeddedSearch: number;
  marks: number;
  /** Codes of the applied built-in powerups, sorted. */
  powerups: readonly string[];
  /** Chosen values of enumerated powerup slots: "de.s" and "Active". */
  slotValues: Readonly<Record<string, string>>;
  /** The powerup that the Zib stands for. */
  representsPowerup: string;
}

export const plainKind: ZibKind = {
  type: 0,
  portalType: 0,
  hiddenState: 0,
  viewType: 0,
  embeddedSearch: 0,
  marks: 0,
  powerups: [],
  slotValues: {},
  representsPowerup: "",
};

export type KindTest = (kind: ZibKind) => boolean;

export class ZibKinds {
  readonly kinds: ZibKind[] = [plainKind];
  private readonly numbers = new Map<string, number>([[textOf(plainKind), 0]]);
  private readonly selections = new Map<KindTest, Uint8Array<ArrayBuffer>>();

  numberOf(kind: ZibKind): number {
    if (kind === plainKind) return 0;
    const text = textOf(kind);
    let number = this.numbers.get(text);
    if (number === undefined) {
      number = this.kinds.push(kind) - 1;
      this.numbers.set(text, number);
      this.selections.clear();
    }
    return number;
  }

  /** For each kind whether the test holds, as 1 and 0. Tests are named constants: the answer is kept by their identity. */
  select(test: KindTest): Uint8Array<ArrayBuffer> {
    let selection = this.selections.get(test);
    if (!selection) {
      selection = Uint8Array.from(this.kinds, (kind) => (test(kind) ? 1 : 0));
      this.selections.set(test, selection);
    }
    return selection;
  }

  /** The powerups that some Zib has or had. */
  get powerupCodes(): string[] {
    return [...new Set(this.kinds.flatMap((kind) => kind.powerups))];
  }
}

/** Only what people may have written needs quotes. */
function textOf(kind: ZibKind): string {
  const slots = Object.entries(kind.slotValues);
  if (slots.length > 1) slots.sort(([one], [other]) => (one < other ? -1 : 1));
  const codes = `${kind.type},${kind.portalType},${kind.hiddenState},${kind.viewType},${kind.embeddedSearch},${kind.marks}`;
  return `${codes},${kind.powerups.join()};${kind.representsPowerup && JSON.stringify(kind.representsPowerup)};${slots.length > 0 ? JSON.stringify(slots) : ""}`;
}

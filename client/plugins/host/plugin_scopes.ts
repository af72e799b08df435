/*
 * Turns the rights of a plugin into two answers: where it makes new notes, and which notes it
 * reaches. createPluginScope checks a descriptor and picks the PluginScope for its type;
 * mayTouchZib looks a note up and asks the scopes in turn until one reaches it. New notes below a
 * parent go through createBelow, which refuses the Custom CSS page and all below it, and
 * mayTouchZib refuses writes there by the same check.
 */
import { getZibForPowerup } from "#client/model/powerups/powerup_zibs.ts";
import { registeredPowerupDefinitions } from "#client/model/powerups/registry.ts";
import { textOfItem } from "#client/model/rich_text/elements.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { focusedZibId } from "./focused_notes.ts";
import { type ScopeDescriptor, scopeDescriptor } from "./scope_descriptor.ts";

/** Which notes a plugin may touch by one of the rights that it has, and where it makes new ones by it. */
export interface PluginScope {
  /** Of several rights, new notes go by the one with the lowest. */
  priority: number;
  /**
   * Undefined when there is no place for the note. It can also fail, as createBelow does within
   * Custom CSS.
   */
  createZib(knowledgeBaseId: string): Promise<ZibObject | undefined>;
  hasAccessToZib(zib: ZibObject | undefined): Promise<boolean>;
}

type Of<Type extends ScopeDescriptor["type"]> = Extract<ScopeDescriptor, { type: Type }>;

/** Refuses what is no right, whoever has stored it: one without a name would fit every note. */
export function createPluginScope(given: ScopeDescriptor): PluginScope {
  // On a failed check safeParse does not throw but leaves data undefined, so a bad descriptor ends
  // in the default branch like an unknown type.
  const { data: descriptor } = scopeDescriptor.safeParse(given);
  switch (descriptor?.type) {
    case "All":
      return {
        priority: 4,
        createZib: (owner) => createZib(owner, {}),
        hasAccessToZib: async (zib) => zib !== undefined,
      };
    case "DescendantsOfId":
      return belowId(descriptor);
    case "DescendantsOfName":
      return belowName(descriptor);
    case "Powerup":
      return ofPowerup(descriptor);
    case "FocusedSubtree":
      return belowFocused();
    case "KnowledgeBaseInfo":
      // Reaches no note and offers no place for new ones.
      return { priority: 5, createZib: async () => undefined, hasAccessToZib: async () => false };
    default:
      throw new Error("Unsupported scope");
  }
}

function belowId({ zibId }: Of<"DescendantsOfId">): PluginScope {
  return {
    priority: 2,
    async createZib(owner) {
      const parent = await getZibCollection(owner).findOneAsync(zibId);
      if (parent) return createBelow(parent);
      toast.warning(`A plugin attempted to add Zib to a folder with ID ${zibId}, but it cannot be found.`);
    },
    hasAccessToZib: (zib) => isBelow(zib, zibId),
  };
}

function belowFocused(): PluginScope {
  return {
    priority: 2,
    async createZib(owner) {
      const focused = focusedZibId();
      const parent = focused && (await getZibCollection(owner).findOneAsync(focused));
      if (parent) return createBelow(parent);
      toast.warning("A plugin attempted to add Zib underneath the focused Zib, but no Zib is focused.");
    },
    // The focus is read at each question, so the reach moves along with it. With nothing focused
    // the id is undefined, and isBelow says no.
    hasAccessToZib: (zib) => isBelow(zib, focusedZibId()),
  };
}

function belowName({ zibName }: Of<"DescendantsOfName">): PluginScope {
  return {
    priority: 3,
    createZib: async (owner) => createBelow(await asyncGetOrCreateZibWithKey([zibName], undefined, owner)),
    async hasAccessToZib(zib) {
      const ancestors = (await zib?.getAncestorsAsync()) ?? [];
      return ancestors.some((ancestor) => {
        // Bold or coloured, it is still this name.
        const texts = (ancestor[ZibFieldKeys.KEY] ?? []).map(textOfItem);
        // join writes undefined as nothing, so without the first test a name made of "Inbox" and
        // an item that has no text would pass for "Inbox". A note without a name gives "", which
        // no zibName equals, as the schema refuses empty ones.
        return !texts.includes(undefined) && texts.join("") === zibName;
      });
    },
  };
}

function ofPowerup({ powerupCode }: Of<"Powerup">): PluginScope {
  const represents = (zib: ZibObject) => zib[ZibFieldKeys.REPRESENTS_POWERUP] === powerupCode;
  return {
    priority: 1,
    async createZib(owner) {
      if (!registeredPowerupDefinitions.has(powerupCode)) {
        toast.warning(
          `A plugin attempted to create a Zib in a powerup with code '${powerupCode}', but this powerup is not yet registered.`,
        );
        return undefined;
      }
      const parent = await getZibForPowerup(powerupCode, owner);
      return parent && createBelow(parent);
    },
    async hasAccessToZib(zib) {
      if (!zib) return false;
      // Looks through the ancestors and the type parents alike, so a note that lies elsewhere is
      // reached too if the powerup's note is among its type parents.
      return [...(await zib.getAncestorsAsync()), ...(await zib.typeParentZibAsync())].some(represents);
    },
  };
}

async function createBelow(parent: ZibObject): Promise<ZibObject> {
  // Asked before anything is made, so a refusal leaves no empty note behind.
  if (await isCustomCss(parent)) throw new Error("The page “Custom CSS” is the user's own. Plugins have registerCSS.");
  return createChildZib(parent, {});
}

/** Its lines are styles for the whole window, which may read what is typed there. */
async function isCustomCss(zib: ZibObject): Promise<boolean> {
  // The note itself counts as well, since the parent of a new note may be the page itself.
  const around = [zib, ...(await zib.getAncestorsAsync())];
  return around.some((each) => each[ZibFieldKeys.REPRESENTS_POWERUP] === BuiltInPowerupCode.CustomCSS);
}

async function isBelow(zib: ZibObject | undefined, ancestorId: string | undefined): Promise<boolean> {
  return zib !== undefined && ancestorId !== undefined && (await zib.getAncestorsIdsAsync()).includes(ancestorId);
}

/** Whether one of the rights reaches the note. */
export async function mayTouchZib(
  scopes: readonly ScopeDescriptor[],
  zibId: string | undefined,
  level: "read" | "write",
): Promise<boolean> {
  // Without an id, or when nothing is found, zib stays undefined, and no kind of scope reaches
  // that.
  const zib = zibId ? await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId) : undefined;
  if (level === "write" && zib && (await isCustomCss(zib))) return false;
  for (const scope of scopes) {
    // A write goes only by scopes of level "write", a read by either level. With All for reading
    // and FocusedSubtree for writing, each note that is found may be read, but a write passes over
    // All and depends on the focus.
    if ((level === "read" || scope.level === "write") && (await createPluginScope(scope).hasAccessToZib(zib)))
      return true;
  }
  return false;
}

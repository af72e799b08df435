/*
 * Holds what widgets of plugins can call, and runs such calls. A call is looked up by name, its
 * arguments are checked against the method's signature, and only the parsed result reaches the
 * method together with the calling widget. Registrations go to the contribution points, while
 * notes and cards are touched only after the user's scopes were consulted. For each widget the
 * texts it has read or written are remembered, so that a late write replaces what the plugin meant
 * and not what came since. Failures are thrown as errors for the caller.
 */
import { z } from "zod";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import { zibNavigation } from "#client/model/documents/needs.ts";
import { deepGetZibIdsFromRichText, loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { isGradeScore } from "#client/records/repetition_scores.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { contributionPoints } from "./host/contributions.ts";
import { toPanePrefix } from "./host/pane_names.ts";
import { canBePluginKey } from "./host/plugin_commands.ts";
import { emitPluginEvent } from "./host/plugin_events.ts";
import { registerPluginPowerup } from "./host/plugin_powerups.ts";
import { AppEvents, listenerKey } from "./host/plugin_protocol.ts";
import { createPluginScope, mayTouchZib } from "./host/plugin_scopes.ts";
import { tellStyles } from "./host/plugin_styles.ts";
import {
  getPluginSettingKey,
  readPluginStorage,
  storedKeyOf,
  writePluginSyncedStorage,
} from "./host/synced_storage.ts";
import { type KnownWords, WIDGET_NAME, type WidgetInstance, type WidgetPlace } from "./host/widget_instance.ts";
import { lineWords, practice } from "./needs.ts";

interface PluginMethod {
  /**
   * Parsed before `run` is called, so `run` may rely on the types, defaults and limits stated
   * here. The `any` below is needed because each method takes other arguments; `method` ties the
   * two together.
   */
  signature: z.ZodType;
  run(args: any, instance: WidgetInstance): unknown;
}

/** What a method takes, and what it does with it. The arguments come from foreign pages: only what fits reaches it. */
function method<Signature extends z.ZodType>(
  signature: Signature,
  run: (args: z.infer<Signature>, instance: WidgetInstance) => unknown,
): PluginMethod {
  return { signature, run };
}

/**
 * Serves for notes, cards, embeds and registrations alike. An empty id is refused before any
 * lookup.
 */
const id = z.string().min(1).max(200);
const named = z.object({ id, name: z.string() });
/**
 * Accepts whatever comes, for methods that ignore their arguments.
 */
const none = z.unknown();
const length = z.union([z.number(), z.string()]).optional();

/** Of a plugin under development all must be registered by its index widget: others come and go with their places. */
function mayRegister(instance: WidgetInstance, what: string, value: string): boolean {
  const { userPluginInfo } = instance.pluginHost;
  // Only a local plugin is held to the rule. From an installed one, other widgets may register
  // too, without a message.
  if (instance.isIndexWidget || !userPluginInfo.isLocal) return true;
  const widget = `${instance.pluginId}-${instance.widget.fileName}`;
  toast.error(`${what} from the index widget. ${widget} tried to register command ${value}.`, {
    id: "InvalidRegister",
  });
  return false;
}

type Actions = "Command" | "SettingButton" | "SidebarButton" | "ZibMenuItem" | "MenuItem";

/**
 * Builds the method for things the user can choose. What is registered carries an action that
 * calls back into the widget under the id the plugin gave, so the plugin needs the same id on its
 * side to answer.
 */
function registering<Signature extends z.ZodObject<{ id: typeof id }>>(
  kind: Actions,
  what: string,
  signature: Signature,
  event?: "SettingButtonClicked" | "ClickSidebarItem",
): PluginMethod {
  return method(signature, (args, instance) => {
    const { id } = args as { id: string };
    if (!mayRegister(instance, what, id)) return;
    // Runs when the item is chosen, not at registration, and uses the widget that registered it.
    const action = async (argument?: unknown) => {
      try {
        await instance.call(id, argument);
      } catch (error) {
        // Whoever has chosen it sees that nothing came of it.
        const { name } = args as { name: string };
        const failure = messageOf(error);
        toast.error(translate("“{{name}}” failed: {{failure}}", { name, failure }), { id: "PluginActionFailed" });
      }
      // The error was caught above, so the event goes out after a failed call as well. Kinds
      // registered without an event, such as commands, skip this.
      if (event) emitPluginEvent(AppEvents[event], id);
    };
    // The plugin's own arguments are spread first, so none of them can replace the plugin id, the
    // widget or the action.
    const record = { ...(args as object), pluginId: instance.pluginId, widgetInstance: instance, action };
    // The cast is needed because `kind` may be any of five, and the compiler cannot match the
    // record to one of them.
    contributionPoints[kind].register(record as never);
  });
}

const methods: Record<string, PluginMethod> = {
  activateCompleted: method(none, (_args, instance) => {
    const { pluginHost, pluginId, widget, widgetInstanceId } = instance;
    if (pluginId === "gamepad") {
      addPersistedLog("gamepad", "widget activation completed", {
        widget: widget.fileName.slice(0, 80),
        instance: widgetInstanceId,
      });
    }
    console.log(`Activated widget ${widget.fileName} of plugin ${pluginId}`);
    // Other widgets finish as well, but the plugin as a whole counts as activated only through its
    // index widget.
    if (instance.isIndexWidget) pluginHost.status.set("activated");
  }),

  registerCommand: registering(
    "Command",
    "You can only register commands",
    named.extend({
      quickCode: z.string().optional(),
      keyboardShortcut: z
        .string()
        .max(60)
        .refine(canBePluginKey, "has to be held with Ctrl or Alt, and may not be a key like Ctrl+C.")
        .optional(),
    }),
  ),
  registerSettingButton: registering(
    "SettingButton",
    "You can only register setting buttons",
    named,
    "SettingButtonClicked",
  ),
  registerSidebarButton: registering("SidebarButton", "You can only sidebar buttons", named, "ClickSidebarItem"),
  registerZibMenuItem: registering("ZibMenuItem", "You can only register Zib menu items", named),
  registerMenuItem: registering(
    "MenuItem",
    "You can only register menu items",
    named.extend({ location: z.literal("DocumentMenu", { error: "Items can stand in the “DocumentMenu”." }) }),
  ),
  registerCSS: method(z.object({ id, css: z.string() }), ({ id, css }, instance) => {
    if (!mayRegister(instance, "You can only register CSS", id)) return;
    contributionPoints.CSS.register({ id, css, pluginId: instance.pluginId, widgetInstance: instance });
  }),
  registerStatusBarItem: method(z.object({ id, html: z.string() }), ({ id, html }, instance) => {
    if (!mayRegister(instance, "You can only register status bar items", id)) return;
    contributionPoints.StatusBarItem.register({ id, html, pluginId: instance.pluginId, widgetInstance: instance });
  }),
  registerScheduler: method(
    z.object({
      name: z.string().min(1).optional(),
      parameters: z
        .record(z.string(), z.object({ defaultValue: z.unknown(), description: z.string().optional() }))
        .default({}),
    }),
    ({ name, parameters }, instance) => {
      if (!mayRegister(instance, "You can only register schedulers", "scheduler")) return;
      const { pluginId, pluginHost } = instance;
      // The id is fixed, so a plugin's schedulers are not told apart by it. Without a name of its
      // own a scheduler bears that of the plugin.
      contributionPoints.Scheduler.register({
        id: "scheduler",
        name: name ?? pluginHost.userPluginInfo.manifest.name,
        parameters,
        pluginId,
        widgetInstance: instance,
      });
    },
  ),
  registerPowerup: method(
    z.object({
      code: z.string().regex(/^\w{1,60}$/, "may have up to 60 letters and digits"),
      name: z.string().min(1),
      slots: z.array(z.object({ code: z.string().regex(/^\w{1,60}$/), name: z.string().min(1) })).default([]),
    }),
    ({ code, name, slots }, instance) => {
      if (!mayRegister(instance, "You can only register powerups", code)) return;
      // The list of slots becomes an object keyed by code: a slot with code “due” and name “Due”
      // ends up under `due` with `hidden: false`. Of two slots with the same code the later one
      // stays.
      registerPluginPowerup(instance.pluginId, {
        POWERUP_CODE: code,
        POWERUP_NAME: name,
        POWERUP_SLOTS: Object.fromEntries(slots.map((slot) => [slot.code, { ...slot, hidden: false }])),
        hasPowerupZib: true,
      });
    },
  ),
  registerWidget: method(
    z.object({
      fileName: z.string().regex(WIDGET_NAME, "A widget is named by its file, without the ending."),
      location: z.enum(["RightSidebar", "Pane"], { error: "A widget can stand in the “RightSidebar” or a “Pane”." }),
      options: z.object({ dimensions: z.object({ height: length, width: length }).optional() }).default({}),
    }),
    ({ fileName, location, options }, instance) => {
      if (!mayRegister(instance, "You can only register widgets", location)) return;
      instance.pluginHost.registerWidget(fileName, location, options);
      // A widget for a pane also gets a command that opens it; one for the sidebar does not.
      if (location === "Pane") offerPane(instance, fileName);
    },
  ),

  getSynced: method(z.object({ key: z.string() }), ({ key }, { pluginId }) =>
    readPluginStorage(storedKeyOf(pluginId, key)),
  ),
  setSynced: method(z.object({ key: z.string(), value: z.unknown() }), ({ key, value }, { pluginId }) =>
    writePluginSyncedStorage(pluginId, key, storedKeyOf(pluginId, key), value),
  ),
  getSetting: method(named.pick({ id: true }), ({ id }, { pluginId }) =>
    readPluginStorage(getPluginSettingKey(pluginId, id)),
  ),
  setSetting: method(z.object({ id, value: z.unknown() }), ({ id, value }, { pluginId }) =>
    writePluginSyncedStorage(pluginId, id, getPluginSettingKey(pluginId, id), value),
  ),

  getZib: method(z.object({ zibId: id }), async ({ zibId }, instance) => {
    // Has to come before the lookup, so that a refused call ends without reading the note.
    await demandAccess(instance, zibId, "read");
    const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
    if (!zib) return zib;
    const text = await nameFor(instance, zib);
    // Remembered as the plugin saw it, with hidden names left out, because `setZibText` compares
    // against this. A new reading replaces the whole entry, including what was kept about an
    // earlier write.
    instance.knownWords.set(zibId, { text });
    return { zibId, text };
  }),
  setZibText: method(z.object({ zibId: id, text: z.string() }), async ({ zibId, text }, instance) => {
    await demandAccess(instance, zibId, "write");
    const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId);
    // Write access alone is not enough here: lines that define a powerup are refused even to
    // plugins that may change everything.
    if (zib?.isPowerup()) throw new Error("This line belongs to Kessaro and cannot be changed.");
    if (!zib) return;
    // Taken before the write and in the same way as in `getZib`, otherwise the two texts could not
    // be compared.
    const present = await nameFor(instance, zib);
    // If the plugin read “teh heart” and the line has since become “teh heart beats”, sending “the
    // heart” still replaces only “teh heart”. A plugin that never read the line is taken to mean
    // all of its present text.
    const shown = shownOf(instance.knownWords.get(zibId) ?? { text: present }, present);
    const written: KnownWords = { text };
    // Set before the wait below, so that a second call arriving meanwhile already starts from the
    // text sent here.
    instance.knownWords.set(zibId, written);
    await lineWords().change(zib, { shown, sent: text });
    // Completes the entry once the change is done. If the line later reads exactly as `present`
    // again, the write was undone, and `shown` is once more the text to replace. An entry that was
    // replaced during the wait is not affected.
    written.before = { present, shown };
  }),
  createZib: method(z.object({ text: z.string() }), async ({ text }, instance) => {
    const scopes = scopesOf(instance).filter(({ level }) => level === "write");
    // Among the scopes that allow writing, the one with the lowest priority number decides where
    // the new note goes. `map` has made a new array, so sorting leaves the user's list in its
    // order.
    const [scope] = scopes.map(createPluginScope).sort((a, b) => a.priority - b.priority);
    if (!scope) throw new Error(NO_ACCESS);
    const zib = await scope.createZib(currentKnowledgeBaseId());
    // An empty text is stored as an empty list and not as a list holding an empty string.
    await zib?.update({ [ZibFieldKeys.KEY]: text ? [text] : [] });
    return zib?._id;
  }),
  answerCard: method(z.object({ score: z.number(), cardId: id.optional() }), async ({ score, cardId }, instance) => {
    // Slides in place of a card, and cards of shared decks, belong to none of the user's notes.
    if (!scopesOf(instance).some(({ type, level }) => type === "All" && level === "write")) {
      // Under narrower scopes the right to answer follows from the note the card belongs to.
      // Without a card id, or when no card is found, the check is made with no note at all.
      const card = cardId ? await getCardCollection(currentKnowledgeBaseId()).findOneAsync(cardId) : undefined;
      await demandAccess(instance, card?.zibId, "write");
    }
    // Other scores would erase what is known of the card.
    if (!isGradeScore(score)) throw new Error(`${score} is no grade`);
    // The card id goes along so that an answer meant for an earlier card does not count for the
    // one now on screen.
    practice().answerCurrentCard(score, cardId);
  }),

  setDimensions: method(z.object({ height: length, width: length }), (dimensions, instance) =>
    placeOf(instance).updateWidgetContainerDimensions(dimensions),
  ),
  createEmbed: method(z.object({ id, kind: z.string() }), ({ id, kind }, instance) =>
    placeOf(instance).embeds.create(id, kind),
  ),
  placeEmbed: method(
    z.object({
      id,
      rect: z.object({ top: length, left: length, width: length, height: length, maxHeight: length, maxWidth: length }),
    }),
    ({ id, rect }, instance) => placeOf(instance).embeds.updateFakeEmbedComponentRect(id, rect),
  ),
  setEmbedProps: method(z.object({ id, props: z.record(z.string(), z.unknown()) }), ({ id, props }, instance) =>
    placeOf(instance).embeds.renderOrUpdateFakeEmbedExternalProps(id, props),
  ),
  removeEmbed: method(z.object({ id }), ({ id }, instance) => placeOf(instance).embeds.remove(id)),

  addListener: method(
    z.object({ eventId: z.enum(AppEvents), key: z.string().optional() }),
    ({ eventId, key }, instance) => {
      instance.listeners.add(listenerKey(eventId, key));
      // Those that stand already.
      if (eventId === AppEvents.setCustomCSS) tellStyles(instance);
    },
  ),
  removeListener: method(
    z.object({ eventId: z.string(), key: z.string().optional() }),
    ({ eventId, key }, instance) => {
      // The entry is found by the same combination of event and key as in `addListener`, so a
      // listener added with a key has to be removed with that key.
      instance.listeners.delete(listenerKey(eventId, key));
    },
  ),
};

/** A pane belongs to a document, so the widget comes beside the one that is open. */
function offerPane(widgetInstance: WidgetInstance, fileName: string): void {
  const { pluginId, pluginHost } = widgetInstance;
  // Registered directly and not through `registering`: the action is carried out here, without a
  // call into the widget. Permission to register was already checked by the caller.
  contributionPoints.Command.register({
    id: `pane ${fileName}`,
    name: `${pluginHost.userPluginInfo.manifest.name}: ${fileName}`,
    pluginId,
    widgetInstance,
    async action() {
      // Looked up each time the command runs, because the focused document will often be another
      // than at registration.
      const document = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(
        FastSession.focusedPaneDocumentId.getNonReactive() ?? "",
      );
      if (!document) return void toast.info(translate("Open a document first: the page comes beside it."));
      // Opens the same document a second time in a new pane, where the prefix names the plugin and
      // the file of the widget to show.
      await zibNavigation().showAsPage(document, {
        openInNewPane: true,
        pathPrefix: toPanePrefix({ pluginId, fileName }),
      });
    },
  });
}

const NO_ACCESS = "The user has not allowed this plugin to do that.";

/**
 * For methods that need the widget to be on screen. The user gets a message and the plugin an
 * error, so nothing after this call runs without a place.
 */
function placeOf({ place }: WidgetInstance): WidgetPlace {
  if (place) return place;
  toast.warning(translate("The element is not mounted yet."));
  throw new Error("Nobody sees this widget.");
}

/**
 * Read from the host at each check and not kept, so that a change of the scopes there holds from
 * the next call on.
 */
const scopesOf = ({ pluginHost }: WidgetInstance) => pluginHost.userPluginInfo.userScopes;

/** Which text a plugin means to change. */
function shownOf({ text, before }: KnownWords, present: string): string {
  // What it has written was undone,
  if (before?.present === present) return before.shown;
  // or removed, and nothing else stands there.
  return before && text.includes(present) ? present : text;
}

/** Without the names of notes that the plugin may not read. */
async function nameFor(instance: WidgetInstance, { key, owner }: ZibObject): Promise<string> {
  // Has to be finished first, since the lookup in the filter below is synchronous and does not
  // wait for notes to load.
  await loadReferencedZibs(key, owner);
  // What is left of a removed one stands in the text itself.
  const named = deepGetZibIdsFromRichText(key, owner).filter((id) => getZibCollection(owner).findOne(id));
  // The answers come in the order of `named`, which the next line relies on: for notes a and b
  // with answers true and false, only b is hidden.
  const mayRead = await Promise.all(named.map((id) => mayTouchZib(scopesOf(instance), id, "read")));
  const hidden = new Set(named.filter((_, i) => !mayRead[i]));
  // Pictures are left out, so the result is for reading and comparing and cannot stand in for the
  // rich text itself.
  return richTextToString(key, { knowledgeBaseId: owner, excludeImages: true, hidesZib: (id) => hidden.has(id) });
}

/**
 * Throws instead of returning false, so a caller that awaits it cannot go on by mistake. Without
 * the `await` the method would run on before the answer is known.
 */
async function demandAccess(
  instance: WidgetInstance,
  zibId: string | undefined,
  level: "read" | "write",
): Promise<void> {
  if (!(await mayTouchZib(scopesOf(instance), zibId, level))) throw new Error(NO_ACCESS);
}

/** For a call of a widget. Fails with a text for whoever writes the plugin. */
export async function runPluginMethod(instance: WidgetInstance, methodName: string, args: unknown): Promise<unknown> {
  // Only the table's own entries count. A plain lookup would also find inherited names such as
  // “toString”.
  const called = Object.hasOwn(methods, methodName) ? methods[methodName] : undefined;
  if (!called) throw new Error(translate("There is no method “{{methodName}}”.", { methodName }));
  // Missing arguments are read as an empty object, so methods whose arguments are all optional can
  // be called without any.
  const { success, data, error } = called.signature.safeParse(args ?? {});
  // Every problem is listed with the path of its argument. A wrong location alone gives
  // “registerWidget: location A widget can stand in the “RightSidebar” or a “Pane”.”
  if (!success)
    throw new Error(
      `${methodName}: ${error.issues.map(({ path, message }) => `${path.join(".")} ${message}`).join("; ")}`,
    );
  // Passes on the parsed data and not `args`: defaults are filled in, and keys that an object
  // signature does not know are gone.
  return called.run(data, instance);
}

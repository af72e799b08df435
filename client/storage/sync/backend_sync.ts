/*
 * Ties the exchanges of all databases to one shared connection and one client. Each database gets
 * its `DatabaseSync` on first use, and calls for an owner or a collection are passed on to it.
 * Events of the websocket become session flags, and losing either the websocket or the network
 * ends the exchanges under way.
 */
import type { ClientCollection } from "../documents/client_collection.ts";
import { type Database, getOrCreateDatabaseForOwner } from "../documents/database.ts";
import type { ServerSyncModule } from "../documents/stored/server_sync_module.ts";
import type { KnowledgeBaseId } from "../ids/knowledge_base_forms.ts";
import { TabSyncedSession } from "../worker/tab_synced_session.ts";
import { BackendConnection } from "./backend_connection.ts";
import { DatabaseSync } from "./database_sync.ts";
import { backOnlineEvent, onlineFlag } from "./online.ts";
import { SyncClient } from "./sync_client.ts";

/** Where the local store is owned and a backend is configured: fills the slot `serverSync`. */
export class BackendSync {
  readonly isConfigured = true;
  private readonly connection = new BackendConnection();
  private readonly client = new SyncClient(this.connection);
  private readonly syncsByDatabase = new Map<Database, DatabaseSync>();

  constructor() {
    this.connection.connectedEvent.addListener(() => {
      TabSyncedSession.isBackendConnected.set(true);
      // Not reset when the connection is lost, unlike the flag above, so it tells a first
      // connection still to come from one that broke.
      TabSyncedSession.hasBackendBeenConnected.set(true);
    });
    this.connection.lostEvent.addListener(() => {
      TabSyncedSession.isBackendConnected.set(false);
      this.client.connectionWasLost();
    });
    backOnlineEvent.addListener(() => this.syncAllOnFocusOrReFocusOrReconnect("online"));
    void this.endExchangesWhenOffline();
  }

  createModule(collection: ClientCollection): ServerSyncModule {
    return this.syncOf(collection.database).addCollection(collection);
  }

  syncAllOnFocusOrReFocusOrReconnect(reason: string): void {
    // Reaches only databases that already have a sync; none is created here.
    for (const sync of this.syncsByDatabase.values()) sync.syncAllOnFocusOrReFocusOrReconnect(reason);
  }

  syncAll(owner: KnowledgeBaseId, runAgain: boolean, reason: string): Promise<void> {
    return this.syncOf(getOrCreateDatabaseForOwner(owner)).syncAll(runAgain, reason);
  }

  haveUnsyncedInformationAsync(owner: KnowledgeBaseId): Promise<boolean> {
    return this.syncOf(getOrCreateDatabaseForOwner(owner)).haveUnsyncedInformationAsync();
  }

  private syncOf(database: Database): DatabaseSync {
    // Nothing is awaited between looking up and storing, so two callers cannot create two syncs
    // for one database.
    let sync = this.syncsByDatabase.get(database);
    if (!sync) {
      sync = new DatabaseSync(database, this.client, this.connection);
      this.syncsByDatabase.set(database, sync);
    }
    return sync;
  }

  private async endExchangesWhenOffline(): Promise<void> {
    for (;;) {
      // Without this wait, the loop would spin while offline, because the wait for false would be
      // over at once each time.
      await onlineFlag.waitUntilTrue();
      await onlineFlag.waitUntilFalse();
      this.client.connectionWasLost();
    }
  }
}

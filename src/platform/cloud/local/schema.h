/*
 * Gives the SQL that sets up the database, as two texts. kSchema uses plain CREATE statements and
 * so fails where its tables exist; kAnswered uses IF NOT EXISTS and can be run again on a database
 * that has them. Nodes form a tree through parent: deleting one takes along its subtree with
 * properties, roles, access entries, contents and their parts, as long as the connection enforces
 * foreign keys. SQL counts NULLs as different from each other, so UNIQUE (parent, name) does not
 * limit the number of roots, and UNIQUE (node, stream, version) lets several uncompleted uploads
 * of one stream stand side by side.
 */
#pragma once

namespace Cloud::Local {

// Neither of the texts below contains this number, so it does not follow a change to the tables by
// itself. Tables and columns are also named in SQL elsewhere, as in kStoresRights and the
// statements of a search, which must change together with them.
inline constexpr int kFormat = 1;

// Identifiers are those of RandomId, times those of Now, texts UTF-8.
inline constexpr const char* kSchema = R"(
CREATE TABLE account  (id TEXT PRIMARY KEY, repository TEXT NOT NULL UNIQUE, company TEXT NOT NULL,
                       name TEXT NOT NULL, standard INTEGER NOT NULL) STRICT; -- 1: standard colour data
CREATE TABLE principal(id TEXT PRIMARY KEY, type INTEGER NOT NULL, first TEXT NOT NULL, last TEXT NOT NULL,
                       email TEXT NOT NULL, equipment TEXT NOT NULL) STRICT;  -- never deleted
CREATE TABLE token    (hash BLOB PRIMARY KEY, principal TEXT NOT NULL REFERENCES principal,
                       expires INTEGER NOT NULL) STRICT;                      -- SHA-256 of the token's text
CREATE TABLE member   (account TEXT NOT NULL REFERENCES account,
                       principal TEXT NOT NULL REFERENCES principal,
                       role INTEGER NOT NULL,                                 -- Cloud::Role, names the group
                       PRIMARY KEY (account, principal)) STRICT;
CREATE TABLE node     (id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES account,
                       parent TEXT REFERENCES node ON DELETE CASCADE,         -- NULL: CalibrationRoot()
                       name TEXT NOT NULL, type TEXT NOT NULL,                -- folders: "Folder"
                       state INTEGER NOT NULL, modified INTEGER NOT NULL, creator TEXT NOT NULL,
                       UNIQUE (parent, name)) STRICT;
CREATE INDEX node_name ON node (account, type, name);
CREATE INDEX node_parent ON node (account, type, parent);
CREATE TABLE property (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, name TEXT NOT NULL,
                       value TEXT NOT NULL,                                   -- compact JSON
                       PRIMARY KEY (node, name)) STRICT, WITHOUT ROWID;
CREATE TABLE role     (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, name TEXT NOT NULL,
                       principal TEXT NOT NULL, PRIMARY KEY (node, name, principal)) STRICT;
CREATE TABLE access   (node TEXT NOT NULL REFERENCES node ON DELETE CASCADE, position INTEGER NOT NULL,
                       principal TEXT NOT NULL, rights TEXT NOT NULL, PRIMARY KEY (node, position)) STRICT;
CREATE TABLE content  (id TEXT PRIMARY KEY, node TEXT NOT NULL REFERENCES node ON DELETE CASCADE,
                       stream TEXT NOT NULL, version INTEGER,                 -- NULL: upload not completed
                       created INTEGER NOT NULL,
                       size INTEGER,        -- NULL: nothing uploaded; below 0: the upload that is going on
                       UNIQUE (node, stream, version)) STRICT;
CREATE TABLE part     (content TEXT NOT NULL REFERENCES content ON DELETE CASCADE,
                       position INTEGER NOT NULL, data BLOB NOT NULL,         -- the bytes from this position on
                       PRIMARY KEY (content, position)) STRICT;
CREATE INDEX upload ON content (created) WHERE version IS NULL;
)";
// What clients were answered that might ask again. Older repositories are without it.
inline constexpr const char* kAnswered = R"(
CREATE TABLE IF NOT EXISTS answered(principal TEXT NOT NULL REFERENCES principal, once TEXT NOT NULL,
                                    at INTEGER NOT NULL, answers TEXT NOT NULL,   -- JSON
                                    PRIMARY KEY (principal, once)) STRICT;
CREATE INDEX IF NOT EXISTS answered_at ON answered (at);
)";

}  // namespace Cloud::Local

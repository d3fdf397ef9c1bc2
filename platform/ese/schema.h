// What a database file holds: tables, their columns and indexes. Each table has a column "rowid" that numbers its rows
// in the order of insertion and never gives a number twice.
#pragma once

#include "platform/ese/connection.h"
#include "platform/ese/ese.h"

namespace ese {

// A name as SQL text. Case counts for nothing in names.
std::string Quote(std::string_view name);

void CreateTable(Connection& connection, std::string_view table);
void DeleteTable(Connection& connection, std::string_view table);
void CheckTable(Connection& connection, std::string_view table);  // fails when there is no such table

// All but ours; the one with the id N stands at N - 1.
std::vector<JET_COLUMNINFO> ReadColumns(Connection& connection, std::string_view table);
void AddColumn(Connection& connection, std::string_view table, std::string_view column,
               const JET_COLUMNDEF& definition);

void CreateIndex(Connection& connection, std::string_view table, std::string_view index,
                 std::span<const std::string_view> columns);
std::string IndexName(std::string_view table, std::string_view index);  // in SQL, where it is unique within the file
std::vector<JET_COLUMNID> ReadIndex(Connection& connection, std::string_view table, std::string_view index);

}  // namespace ese

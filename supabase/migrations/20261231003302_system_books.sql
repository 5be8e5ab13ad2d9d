-- Everybody's first book of favourites has an id that follows from their account. Nobody else takes it before them: they could keep no favourites.
alter table public.library_books add constraint library_books_system_id
  check (substr(id::text, 15, 1) <> '5' or id = private.library_system_book(owner_id)) not valid;

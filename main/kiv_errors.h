// What the handling of errors tells the rest of the request.
#pragma once

// A fatal error has cut this request's script short. The engine's unclean_shutdown is set by a plain exit as well.
extern bool kiv_had_fatal_error;
